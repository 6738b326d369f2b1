import type { Protocol } from "devtools-protocol"
import { asProtocolBytes, type Session } from "../protocol/connection.ts"
import type { SchemeAnswer } from "../shell.ts"

/** A media player asks for the rest by itself, so it gets no more at a time than it will soon need. */
const MAX_RANGE_BYTES = 2 ** 20

export function refuseRequest(session: Session, requestId: string, errorReason: Protocol.Network.ErrorReason): void {
  session.tell("Fetch.failRequest", { requestId, errorReason })
}

/** Answers a request that the browser holds back. The answer's body is read to its end, or closed. */
export async function fulfillRequest(session: Session, requestId: string, answer: SchemeAnswer): Promise<void> {
  const { status, headers, body } = await limitRange(answer)
  session.tell("Fetch.fulfillRequest", {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: asProtocolBytes(body),
  })
}

interface WholeAnswer {
  readonly status: number
  readonly headers: Record<string, string>
  readonly body: Uint8Array
}

async function limitRange({ status, headers = {}, body = "" }: SchemeAnswer): Promise<WholeAnswer> {
  const limit = status === 206 ? MAX_RANGE_BYTES : Number.POSITIVE_INFINITY
  const bytes = await readBody(body, limit)
  const answered: Record<string, string> = {}
  for (const [name, value] of Object.entries(headers)) {
    const lower = name.toLowerCase()
    if (lower === "content-length") answered[name] = String(bytes.length)
    else if (lower === "content-range") answered[name] = shortenRange(value, bytes.length)
    else answered[name] = value
  }
  return { status, headers: answered, body: bytes }
}

async function readBody(body: NonNullable<SchemeAnswer["body"]>, limit: number): Promise<Uint8Array> {
  if (typeof body === "string") return Buffer.from(body).subarray(0, limit)
  if (body instanceof Uint8Array) return body.subarray(0, limit)
  const pieces: Uint8Array[] = []
  let size = 0
  // Leaving the loop early closes the file behind the stream.
  for await (const piece of body) {
    pieces.push(piece)
    size += piece.length
    if (size >= limit) break
  }
  return Buffer.concat(pieces).subarray(0, limit)
}

/** "bytes 0-9999999/10000000" with the end that was really sent. */
function shortenRange(range: string, size: number): string {
  return range.replace(/^bytes (\d+)-\d+/, (_, start) => `bytes ${start}-${Number(start) + size - 1}`)
}
