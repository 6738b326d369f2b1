import type { ChatMessage } from "../../../common/records/chat.ts"
import { hasBegun } from "../../state/unstartedCalls.ts"

const WORKING_SET_LIST_LIMIT = 24

const lines: readonly { readonly opening: string; readonly tools: readonly string[] }[] = [
  { opening: "Files/documents read", tools: ["read_file", "read_pdf", "inspect_pdf", "read_docx", "convert_document"] },
  {
    opening: "Files written or edited",
    tools: [
      "write_file",
      "edit_file",
      "save_dashboard",
      "save_document",
      "write_docx",
      "write_xlsx",
      "write_pptx",
      "edit_docx",
      "edit_pdf",
    ],
  },
  { opening: "Web pages fetched", tools: ["fetch_url"] },
  { opening: "Web searches run", tools: ["web_search"] },
  { opening: "Code searches run", tools: ["grep"] },
]

/** What earlier turns have already read, written and looked up, from the labels of their steps. */
export function buildWorkingSet(messages: readonly ChatMessage[]): string {
  const found = lines.map(() => new Set<string>())
  for (const { role, streaming, segments } of messages) {
    if (role === "user" || streaming) continue
    for (const segment of segments) {
      if (segment.kind !== "tools") continue
      for (const { name, label, status } of segment.steps.filter(hasBegun)) {
        const line = status === "error" ? -1 : lines.findIndex(({ tools }) => tools.includes(name))
        const subject = label.split(" · ").slice(1).join(" · ").trim()
        if (line >= 0 && subject) found[line]!.add(subject)
      }
    }
  }
  return found
    .flatMap((subjects, index) => {
      if (!subjects.size) return []
      const more = subjects.size - WORKING_SET_LIST_LIMIT
      const listed = [...subjects].slice(0, WORKING_SET_LIST_LIMIT).join(", ")
      return [`- ${lines[index]!.opening}: ${listed}${more > 0 ? `, …(+${more} more)` : ""}`]
    })
    .join("\n")
}

export function workingSetBlock(workingSet: string): string {
  return `<working_set>
What was read, written and looked up earlier in this conversation. The results are no longer in your view. Build on what your answers above say of them, and where that is not enough, read or search again, as narrowly as you can. Never answer from what you cannot see.

${workingSet}
</working_set>`
}
