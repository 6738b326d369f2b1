import { readdirSync, readFileSync } from "node:fs"
import { dirname, join, relative } from "node:path"
import { fileURLToPath } from "node:url"
import { assert, test } from "vitest"
import { isRecord, type JsonRecord, listOf, recordOf } from "../../common/json.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import { DELETE_MEMORY_SCHEMA, MEMORY_TOOL_SCHEMAS } from "../../host/memory/memoryToolSchemas.ts"
import { TOOL_SCHEMAS } from "../../host/tools/index.ts"
import { rewriteText } from "../../host/tools/rewrite.ts"
import { assistantToolSchemas } from "../../ui/automation/assistant/assistantTools.ts"
import { RUN_TOOLS_SCHEMA } from "../../ui/engine/script/runToolsTool.ts"
import { pageTools } from "../../ui/engine/tools/registry.ts"

const bundle = fileURLToPath(new URL("../../qbf-capabilities", import.meta.url))
const files = readdirSync(bundle, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".md"))
const textOf = (file: string) => readFileSync(join(bundle, file), "utf8")

const schemas: readonly ToolSchema[] = [
  ...TOOL_SCHEMAS,
  rewriteText.schema,
  ...MEMORY_TOOL_SCHEMAS,
  DELETE_MEMORY_SCHEMA,
  RUN_TOOLS_SCHEMA,
  ...pageTools.flatMap((tool) => tool.schemas),
]

const schemaOf = new Map(schemas.map((schema) => [schema.function.name, schema.function.parameters]))

/** What is wrong with a value, by the names and choices of its schema. */
function defects(value: unknown, schema: JsonRecord, at: string): string[] {
  const properties = schema.properties
  if (Array.isArray(value) && isRecord(schema.items)) {
    return value.flatMap((item, index) => defects(item, schema.items as JsonRecord, `${at}[${index}]`))
  }
  if (!isRecord(value) || !isRecord(properties)) {
    const choices = listOf(schema.enum)
    return choices.length > 0 && !choices.includes(value) ? [`${at} cannot be ${JSON.stringify(value)}`] : []
  }
  const missing = listOf(schema.required).filter((name) => !((name as string) in value))
  return [
    ...missing.map((name) => `${at}.${name} is missing`),
    ...Object.entries(value).flatMap(([name, part]) =>
      name in properties
        ? defects(part, recordOf(properties[name]), `${at}.${name}`)
        : [`${at}.${name} does not exist`],
    ),
  ]
}

function callDefects(call: string): string[] {
  const [, name = "", args = "{}"] = /^(\w+)\((.*)\)$/s.exec(call.trim()) ?? []
  const value = JSON.parse(args)
  const schema = schemaOf.get(name)
  return schema ? defects(value, schema as unknown as JsonRecord, name) : [`there is no tool ${name || call}`]
}

const blocks = (text: string, tag: string) =>
  [...text.matchAll(new RegExp(`^ *\`\`\`${tag}\\n([\\s\\S]*?)^ *\`\`\``, "gm"))].map(([, body]) => body!)

/** Prompts of the server for terminals, and fields of answers. */
const otherNames = ["to_library", "ship_check", "pages_dir", "not_read"]
const known = new Set(`${JSON.stringify(schemas)} ${otherNames.join(" ")}`.match(/[a-z]+(?:_[a-z]+)+/g))

for (const file of files) {
  test(`${file} calls tools as they are`, () => {
    const text = textOf(file)
    assert.deepEqual(blocks(text, "tool").flatMap(callDefects), [])
    for (const body of blocks(text, "pmr-(?!react)[\\w-]+")) JSON.parse(body)
    const named = [...text.matchAll(/`([a-z]+(?:_[a-z]+)+)`/g)].map(([, name]) => name!)
    assert.deepEqual(
      named.filter((name) => !known.has(name)),
      [],
    )
  })
}

test("every tool is told of on a page", () => {
  const told = new Set(files.flatMap((file) => textOf(file).match(/\w+/g) ?? []))
  // The Assistant alone has these, and is told of them in its instructions.
  for (const schema of assistantToolSchemas) told.add(schema.function.name)
  assert.deepEqual(
    [...schemaOf.keys()].filter((name) => !told.has(name)),
    [],
  )
})

test("the catalogue lists every page, and every mention of a page leads to one", () => {
  const pages = files.filter((file) => file !== "index.md")
  assert.lengthOf(pages, 34)
  const listed = [...textOf("index.md").matchAll(/\]\(([^)]+)\)/g)].map(([, path]) => path!)
  assert.sameMembers(listed, pages)
  for (const file of files) {
    const mentioned = [
      ...textOf(file).matchAll(/`((?:tools|features|video|playbooks|connectors|conventions)\/[\w-]+\.md)`/g),
    ]
    assert.includeMembers(pages, [...new Set(mentioned.map(([, path]) => path!))])
    const [, head = ""] = /^---\n([\s\S]*?)\n---\n/.exec(textOf(file)) ?? []
    const fields = head.split("\n").map((line) => line.split(":")[0])
    const wanted = ["type", "title", "description", "resource", "tags", "timestamp"]
    assert.deepEqual(fields, file === "index.md" ? wanted.filter((name) => name !== "resource") : wanted, file)
    assert.notInclude(relative(bundle, dirname(join(bundle, file))), "..")
  }
})
