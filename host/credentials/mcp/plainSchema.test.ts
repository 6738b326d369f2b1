import { assert, test } from "vitest"
import { plainSchema } from "./plainSchema.ts"

const text = { type: "string" }

test.each([
  [
    "fields of which one is needed",
    { type: "object", properties: { id: text, name: text }, anyOf: [{ required: ["id"] }, { required: ["name"] }] },
    { type: "object", properties: { id: text, name: text }, required: [] },
  ],
  [
    "two kinds of a request",
    {
      type: "object",
      oneOf: [
        { properties: { kind: { const: "page" }, id: text }, required: ["kind", "id"] },
        { $ref: "#/$defs/search" },
      ],
      $defs: { search: { properties: { kind: { const: "search" }, query: text }, required: ["kind"] } },
    },
    {
      type: "object",
      properties: { kind: { anyOf: [{ const: "page" }, { const: "search" }] }, id: text, query: text },
      required: ["kind"],
      $defs: { search: { properties: { kind: { const: "search" }, query: text }, required: ["kind"] } },
    },
  ],
  [
    "parts that hold together",
    { type: "object", allOf: [{ properties: { id: text }, required: ["id"] }, { $ref: "#" }] },
    { type: "object", properties: { id: text }, required: ["id"] },
  ],
  [
    "alternatives within a field, which everybody takes",
    { type: "object", properties: { id: { anyOf: [text, { type: "null" }] } }, required: ["id"] },
    { type: "object", properties: { id: { anyOf: [text, { type: "null" }] } }, required: ["id"] },
  ],
])("%s", (_name, schema, plain) => {
  assert.deepEqual(plainSchema(schema), plain)
})
