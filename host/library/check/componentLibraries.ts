import { readFileSync } from "node:fs"
import { createContext, runInContext } from "node:vm"
import { LIBRARY_GLOBALS, missingNames } from "../../../common/documents/componentModule.ts"
import { shippedFile } from "../../shippedFile.ts"
import type { ScriptParser } from "./babel.ts"

const NAMED_IMPORT = /\bimport\s+(?:[\w$]+\s*,\s*)?\{([^}]*)\}\s*from\s*["']([^"']+)["']/g

/** Names that a component uses and its libraries lack: models often guess how an icon is called. */
export function missingFrom(source: string, babel: ScriptParser): string[] {
  const isKnown = ([, names = "", library = ""]: readonly string[]) => {
    const members = membersOf(library)
    return !members || names.split(",").every((name) => !name.trim() || name.trim().split(/\s/)[0]! in members)
  }
  // Most components take nothing else than what is there, and need no compiling.
  return [...source.matchAll(NAMED_IMPORT)].every(isKnown) ? [] : missingNames(babel.compile(source), membersOf)
}

let page: object | undefined

/** Nothing for a library that is not there, which is told elsewhere. */
function membersOf(library: string): object | undefined {
  const held = Object.hasOwn(LIBRARY_GLOBALS, library) && LIBRARY_GLOBALS[library]
  if (!held) return undefined
  page ??= loadLibraries()
  return Reflect.get(page, held)
}

/** What the frame's page loads, but for its compiler and its styles. They find nothing of the host in there. */
function loadLibraries(): object {
  const context = createContext(Object.create(null))
  runInContext("var window = globalThis, self = globalThis, queueMicrotask = () => {}", context)
  const shell = readFileSync(shippedFile("react-runtime/index.html"), "utf8")
  for (const [, file] of shell.matchAll(/react-runtime\/(vendor\/(?!babel|tailwind)[^"]+\.js)"/g)) {
    runInContext(readFileSync(shippedFile(`react-runtime/${file}`), "utf8"), context)
  }
  return context
}
