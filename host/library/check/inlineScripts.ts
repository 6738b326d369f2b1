import { Script } from "node:vm"
import { messageOf } from "../../../common/failure.ts"
import type { ScriptParser } from "./babel.ts"

export interface InlineScript {
  readonly code: string
  readonly module: boolean
  /** The line of the document, from 1, on which the script's tag begins. */
  readonly startLine: number
}

/** Scripts of these types hold data. */
const NON_JS_TYPES: ReadonlySet<string> = new Set([
  "application/json",
  "application/ld+json",
  "importmap",
  "speculationrules",
  "text/template",
  "text/html",
  "text/x-template",
])

export function extractScripts(html: string): InlineScript[] {
  const found = html.matchAll(/<script\b([^>]*)>([\s\S]*?)<\/script\s*>/gi)
  return [...found].flatMap(({ 1: attributes = "", 2: code = "", index }) => {
    const type = (/\btype\s*=\s*["']?([^"'\s>]*)/i.exec(attributes)?.[1] ?? "").toLowerCase()
    if (/\bsrc\s*=/i.test(attributes) || NON_JS_TYPES.has(type) || !code.trim()) return []
    return [{ code, module: type.includes("module"), startLine: lineAt(html, index) }]
  })
}

const lineAt = (text: string, index: number): number => text.slice(0, index).split("\n").length

/** One sentence for each script that cannot be parsed. Without a parser nothing is found. */
export function checkScriptSyntax(html: string, loadParser: () => ScriptParser | false): string[] {
  return extractScripts(html).flatMap(({ code, module, startLine }) => {
    if (!module && isSound(code)) return []
    const parser = loadParser()
    if (!parser) return []
    try {
      parser.parse(code, { sourceType: module ? "module" : "script" })
      return []
    } catch (error) {
      return [syntaxError(messageOf(error), startLine)]
    }
  })
}

/**
 * The engine reads a chart library in a moment, where the parser takes seconds. But it may be older than the browser's,
 * and it does not tell the place of a fault.
 */
function isSound(code: string): boolean {
  try {
    return Boolean(new Script(code)) // which does not run it
  } catch {
    return false
  }
}

function syntaxError(message: string, startLine: number): string {
  const line = Number(/\((\d+):\d+\)/.exec(message)?.[1])
  const place = line ? `document line ~${startLine + line - 1}` : `in the <script> starting at line ${startLine}`
  const reason = message.slice(0, 300)
  return `JavaScript syntax error (${place}): ${reason} — the script will not run at all, so the page renders blank or stays on its loading state.`
}
