const BLOCK = /^[ \t>]*(`{3,}|~{3,})[ \t]*(\S*).*?^[ \t>]*\1/gms

/** Documents show a Mermaid diagram as the code in which it is written. Answers what to tell whoever wrote one. */
export function diagramWarnings(markdown: string): string[] {
  const languages = Array.from(markdown.matchAll(BLOCK), ([, , language]) => language?.toLowerCase())
  if (!languages.includes("mermaid")) return []
  return ["a Mermaid diagram shows as its code in a document; draw it as SVG, in an HTML document"]
}
