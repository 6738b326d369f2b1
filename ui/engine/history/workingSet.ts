import type { ChatMessage } from "../../../common/records/chat.ts"
import { accessClassOf, pathNamesOf } from "../../../common/tools/access.ts"
import { hasBegun } from "../../state/unstartedCalls.ts"

const WORKING_SET_LIST_LIMIT = 24

const openings = {
  read: "Files/documents read",
  written: "Files written or edited",
  fetch_url: "Web pages fetched",
  web_search: "Web searches run",
  grep: "Code searches run",
} as const

/** They know files only by name or by sight. */
const NO_TEXT = ["list_dir", "make_dir", "view_image"]

/** Every tool that takes a path of a file has a line, also one that is new. */
function lineOf(tool: string): keyof typeof openings | undefined {
  if (tool === "fetch_url" || tool === "web_search" || tool === "grep") return tool
  if (!pathNamesOf(tool)?.length || NO_TEXT.includes(tool)) return undefined
  const access = accessClassOf(tool)
  return access === "read" ? "read" : access === "write" ? "written" : undefined
}

/** What earlier turns have already read, written and looked up, from the labels of their steps. */
export function buildWorkingSet(messages: readonly ChatMessage[]): string {
  const found = Object.entries(openings).map(([line, opening]) => ({ line, opening, subjects: new Set<string>() }))
  for (const { role, streaming, segments } of messages) {
    if (role === "user" || streaming) continue
    for (const segment of segments) {
      if (segment.kind !== "tools") continue
      for (const { name, label, status } of segment.steps.filter(hasBegun)) {
        const line = status === "error" ? undefined : lineOf(name)
        const subject = label.split(" · ").slice(1).join(" · ").trim()
        if (subject) found.find((one) => one.line === line)?.subjects.add(subject)
      }
    }
  }
  return found
    .flatMap(({ opening, subjects }) => {
      if (!subjects.size) return []
      const more = subjects.size - WORKING_SET_LIST_LIMIT
      const listed = [...subjects].slice(0, WORKING_SET_LIST_LIMIT).join(", ")
      return [`- ${opening}: ${listed}${more > 0 ? `, …(+${more} more)` : ""}`]
    })
    .join("\n")
}

export function workingSetBlock(workingSet: string): string {
  return `<working_set>
What was read, written and looked up earlier in this conversation. The results are no longer in your view. Build on what your answers above say of them, and where that is not enough, read or search again, as narrowly as you can. Never answer from what you cannot see.

${workingSet}
</working_set>`
}
