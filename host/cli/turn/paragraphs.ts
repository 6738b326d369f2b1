import type { CliEngineEvent } from "../../../common/records/terminals.ts"
import type { EngineOutput } from "./engine.ts"

/**
 * For one turn: makes events of what the agent has written since the last call. Words that arrived together go to the
 * page as one text, and a message that follows right on another begins after a blank line.
 */
export function createParagraphs(): (output: readonly EngineOutput[]) => readonly CliEngineEvent[] {
  /** What the answer ends in so far. */
  let open: CliEngineEvent["type"] | undefined
  let isNewMessage = false
  return (output) => {
    const events: CliEngineEvent[] = []
    for (const event of output) {
      if (event.type === "new_message") isNewMessage = true
      else if (event.type === "text" || event.type === "thinking") {
        const text = isNewMessage && open === event.type ? `\n\n${event.text}` : event.text
        const last = events.at(-1)
        if (last?.type === event.type) events[events.length - 1] = { type: event.type, text: last.text + text }
        else events.push({ type: event.type, text })
        open = event.type
        isNewMessage = false
      } else {
        // A sub-agent's calls stand under its own row, further up.
        if (event.type === "tool_begin" && !event.parentId) open = event.type
        events.push(event)
      }
    }
    return events
  }
}
