import { isRecord, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"

/** Schemas may refer to themselves. */
const MAX_DEPTH = 8

/**
 * A tool's schema with the alternatives at its top as optional fields side by side. Providers refuse a whole request for
 * one such tool, and its server checks the arguments itself.
 */
export function plainSchema(schema: JsonRecord): JsonRecord {
  return flat(schema, 0)

  function flat(given: JsonRecord, depth: number): JsonRecord {
    const { anyOf, oneOf, allOf, not: _not, enum: _enum, ...plain } = given
    const read = (parts: unknown) =>
      depth < MAX_DEPTH ? listOf(parts).map((part) => flat(resolved(recordOf(part)), depth + 1)) : []
    const choices = [...read(anyOf), ...read(oneOf)]
    const parts = [plain, ...read(allOf)]
    if (choices.length + parts.length === 1) return plain
    const shared = listOf(choices[0]?.required).filter((name) =>
      choices.every(({ required }) => listOf(required).includes(name)),
    )
    const required = new Set([...parts.flatMap((part) => listOf(part.required)), ...shared])
    return { ...plain, properties: joined([...parts, ...choices]), required: [...required] }
  }

  function resolved(part: JsonRecord): JsonRecord {
    if (typeof part.$ref !== "string" || !part.$ref.startsWith("#/")) return part
    const found = part.$ref
      .slice(2)
      .split("/")
      .reduce<unknown>((place, name) => recordOf(place)[name], schema)
    return recordOf(found)
  }
}

/** A field that several of them describe in different ways may have any of these. */
function joined(schemas: readonly JsonRecord[]): JsonRecord {
  const ways = new Map<string, Map<string, unknown>>()
  for (const { properties } of schemas) {
    for (const [name, way] of Object.entries(isRecord(properties) ? properties : {})) {
      ways.set(name, (ways.get(name) ?? new Map()).set(JSON.stringify(way), way))
    }
  }
  return Object.fromEntries(
    [...ways].map(([name, known]) => [
      name,
      known.size === 1 ? [...known.values()][0] : { anyOf: [...known.values()] },
    ]),
  )
}
