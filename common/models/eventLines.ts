import { isRecord, type JsonRecord, parseJson } from "../json.ts"

/**
 * The records in the "data:" lines of a streamed answer. An unfinished last line is not read, and nothing behind "[DONE]",
 * where some endpoints leave the connection open.
 */
export async function* eventsIn(body: AsyncIterable<Uint8Array | string>): AsyncGenerator<JsonRecord> {
  const decoder = new TextDecoder()
  let rest = ""
  for await (const chunk of body) {
    const text = typeof chunk === "string" ? chunk : decoder.decode(chunk, { stream: true })
    // Joined only when a line ends, so that a line of megabytes is not copied with every piece of it.
    if (!text.includes("\n")) {
      rest += text
      continue
    }
    const lines = (rest + text).split("\n")
    rest = lines.pop() ?? ""
    for (const line of lines) {
      const data = /^\s*data:(.*)/s.exec(line)?.[1]?.trim()
      if (data === "[DONE]") return
      // Keep-alives and broken lines are no records.
      const event = data && parseJson(data)
      if (isRecord(event)) yield event
    }
  }
  // Some report a failure without streaming it.
  const whole = rest.startsWith("{") && parseJson(rest)
  if (isRecord(whole)) yield whole
}
