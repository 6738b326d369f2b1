const ENTITY = /&(?:[a-z][a-z\d]*|#\d{1,7}|#x[\da-f]{1,6});/gi
const known = new Map<string, string>()

/** Writes "&copy;" as the sign that it names. */
export function decodeEntities(text: string): string {
  return text.includes("&") ? text.replace(ENTITY, decodeEntity) : text
}

function decodeEntity(entity: string): string {
  let sign = known.get(entity)
  if (sign === undefined) {
    // Only the browser knows all names. The pattern lets no markup through.
    const reader = document.createElement("textarea")
    reader.innerHTML = entity
    sign = reader.value
    known.set(entity, sign)
  }
  return sign
}
