import { createReadStream } from "node:fs"
import { readFile, stat } from "node:fs/promises"
import { extname } from "node:path"
import type { SchemeAnswer, SchemeRequest } from "../shell/shell.ts"
import { type ByteRange, parseRange } from "./byteRange.ts"
import type { LibraryThumbs } from "./libraryThumbs.ts"
import type { LibraryStore } from "./store.ts"

const MEDIA_MIME: Readonly<Record<string, string>> = {
  ".m4a": "audio/mp4",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
  ".wav": "audio/wav",
}

/** Answers the addresses `pmr-media://…`: films in parts, as a player asks for them, and the pictures of cards. */
export function mediaScheme(store: Pick<LibraryStore, "find" | "fileOf">, libThumbs: Pick<LibraryThumbs, "serve">) {
  return async ({ url, headers }: SchemeRequest): Promise<SchemeAnswer> => {
    let address: URL
    let key: string
    try {
      address = new URL(url)
      key = decodeURIComponent(address.pathname.slice(1))
    } catch {
      return { status: 400 }
    }
    try {
      if (address.host === "thumb") return await cardPicture(key, address.searchParams.get("v") ?? "0")
      if (address.host === "library") return await film(key, headers.range)
    } catch {
      // It went away while it was asked for.
    }
    return { status: 404 }
  }

  async function cardPicture(key: string, stamp: string): Promise<SchemeAnswer> {
    const file = await libThumbs.serve(key, stamp)
    if (!file) return { status: 404 }
    const headers = { "Content-Type": "image/png", "Cache-Control": "public, max-age=31536000, immutable" }
    return { status: 200, headers, body: await readFile(file) }
  }

  async function film(id: string, wanted: string | undefined): Promise<SchemeAnswer> {
    const file = store.fileOf(store.find(id))
    if (!file) return { status: 404 }
    const type = MEDIA_MIME[extname(file).toLowerCase()]
    if (!type) return { status: 415 }
    const { size } = await stat(file)
    // A film is replaced in its place when it is rendered again.
    const headers = { "Content-Type": type, "Accept-Ranges": "bytes", "Cache-Control": "no-store" }
    const range = parseRange(wanted, size)
    if (!range) {
      return { status: 200, headers: { ...headers, "Content-Length": String(size) }, body: fileStream(file) }
    }
    if ("unsatisfiable" in range) return { status: 416, headers: { "Content-Range": `bytes */${size}` } }
    const { start, end } = range
    const part = { "Content-Range": `bytes ${start}-${end}/${size}`, "Content-Length": String(end - start + 1) }
    return { status: 206, headers: { ...headers, ...part }, body: fileStream(file, range) }
  }
}

/** Opens the file when it is read from, and closes it when the reader stops. */
async function* fileStream(file: string, range?: ByteRange): AsyncGenerator<Uint8Array> {
  yield* createReadStream(file, range)
}
