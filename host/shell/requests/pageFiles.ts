import { readFile } from "node:fs/promises"
import path from "node:path"
import { httpFetch } from "../../http.ts"
import { PAGE_ORIGIN, translatePolicy } from "../address.ts"
import type { SchemeAnswer } from "../shell.ts"

export const DEVELOPMENT_SERVER = "http://127.0.0.1:5173"
const DEVELOPMENT_SOCKETS = "ws://127.0.0.1:5173 ws://localhost:5173"

const TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webm": "video/webm",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
}

/** A file of the built page, by its address on the page's origin. */
export async function readPageFile(folder: string, address: string): Promise<SchemeAnswer> {
  const file = fileInside(folder, address)
  try {
    if (!file) return { status: 404 }
    const type = TYPES[path.extname(file).toLowerCase()] ?? "application/octet-stream"
    const bytes = await readFile(file)
    const body = type.startsWith("text/html") ? translateMetaPolicy(bytes.toString()) : bytes
    return { status: 200, headers: { "Content-Type": type, "Cache-Control": "no-cache" }, body }
  } catch {
    return { status: 404 }
  }
}

/** Null: the address leads out of the folder. */
function fileInside(folder: string, address: string): string | null {
  try {
    const name = decodeURIComponent(new URL(address).pathname)
    const file = path.resolve(folder, `.${name.endsWith("/") ? `${name}index.html` : name}`)
    return file.startsWith(path.resolve(folder) + path.sep) && !file.includes("\0") ? file : null
  } catch {
    return null
  }
}

/**
 * In development the page keeps its address, and its files come from the development server. `accept` is what the
 * browser wants to have: a style sheet is answered as a module unless it says so.
 */
export async function fetchFromDevelopmentServer(address: string, accept = "*/*"): Promise<SchemeAnswer> {
  try {
    const source = DEVELOPMENT_SERVER + address.slice(PAGE_ORIGIN.length)
    const response = await httpFetch(source, { headers: { Accept: accept } })
    const type = response.headers.get("content-type") ?? "application/octet-stream"
    const body = type.startsWith("text/html")
      ? translateMetaPolicy(await response.text()).replace("connect-src", `connect-src ${DEVELOPMENT_SOCKETS}`)
      : new Uint8Array(await response.arrayBuffer())
    return { status: response.status, headers: { "Content-Type": type, "Cache-Control": "no-store" }, body }
  } catch {
    return { status: 502, headers: { "Content-Type": "text/plain" }, body: "The development server does not answer." }
  }
}

function translateMetaPolicy(html: string): string {
  return html.replace(/<meta\b[^>]*Content-Security-Policy[^>]*>/i, (tag) =>
    tag.replace(/(content=")([^"]*)/i, (_, start, policy) => start + translatePolicy(policy)),
  )
}
