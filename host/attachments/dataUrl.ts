import { createReadStream } from "node:fs"
import { stat } from "node:fs/promises"
import { StringDecoder } from "node:string_decoder"
import { whileAnswering } from "../files/answering.ts"

/** Null unless it is a regular file of 1 to `maxBytes` bytes that can be read, on a drive that answers. */
export function fileAsDataUrl(path: string, mime: string, maxBytes: number): Promise<string | null> {
  return whileAnswering([path], () => dataUrl(path, mime, maxBytes)).catch(() => null)
}

async function dataUrl(path: string, mime: string, maxBytes: number): Promise<string | null> {
  const found = await stat(path)
  if (!found.isFile() || found.size === 0 || found.size > maxBytes) return null
  // Turned into text piece by piece: a large file in one go would hold up everything else in the host.
  const base64 = new StringDecoder("base64")
  const pieces = [`data:${mime};base64,`]
  for await (const bytes of createReadStream(path, { highWaterMark: 2 ** 20 })) pieces.push(base64.write(bytes))
  pieces.push(base64.end())
  return pieces.join("")
}
