/** The name, with a number before its ending when others have it: "digest-2.md". */
export function freeName(name: string, taken: readonly (string | undefined)[], separator = "-"): string {
  const others = new Set(taken.map((other) => other?.toLowerCase()))
  const [, stem = "", ending = ""] = /^(.*?)(\.[^./\\]*)?$/s.exec(name) ?? []
  let free = name
  for (let number = 2; others.has(free.toLowerCase()); number++) free = `${stem}${separator}${number}${ending}`
  return free
}
