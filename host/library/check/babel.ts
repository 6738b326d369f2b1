import { readFileSync } from "node:fs"
import { createContext, runInContext } from "node:vm"
import { COMPILING } from "../../../common/documents/componentModule.ts"
import { recordOf } from "../../../common/json.ts"
import { shippedFile } from "../../shippedFile.ts"

interface ParseOptions {
  readonly sourceType: "module" | "script"
  /** What the code may be written in beside plain JavaScript. */
  readonly plugins?: readonly ("jsx" | "typescript")[]
}

export interface ScriptParser {
  /** Throws what is wrong with the code, with the place as "(line:column)". It never runs the code. */
  parse(code: string, options: ParseOptions): void
  /** As the frame of a component does it. This takes several times as long as to parse. */
  compile(code: string): string
}

let parser: ScriptParser | false | undefined

/**
 * The parser of the artifact runtime, loaded once; false when it cannot be loaded. Loading and parsing hold up their
 * thread, so both belong into a worker.
 */
export function artifactBabel(): ScriptParser | false {
  parser ??= load()
  return parser
}

function load(): ScriptParser | false {
  try {
    // The library finds nothing of the host in there.
    const context = createContext(Object.create(null))
    runInContext(readFileSync(shippedFile("react-runtime/vendor/babel.min.js"), "utf8"), context)
    const { transform, packages } = recordOf(runInContext("Babel", context))
    const { parse } = recordOf(recordOf(packages).parser)
    if (typeof parse !== "function" || typeof transform !== "function") return false
    return {
      parse(code, options) {
        try {
          parse(code, options)
        } catch (error) {
          throw new Error(withPlace(error, code))
        }
      },
      compile: (code) => String(recordOf(transform(code, COMPILING)).code),
    }
  } catch {
    return false
  }
}

const SHOWN_BEFORE = 60
const SHOWN_LENGTH = 100

/** The parser's message and the piece of code that it means; a library's code may be one endless line. */
function withPlace(error: unknown, code: string): string {
  // It comes from another context, so it is no Error of ours.
  const { message, loc } = recordOf(error)
  const { line, column } = recordOf(loc)
  if (typeof line !== "number" || typeof column !== "number") return String(message ?? error)
  const start = Math.max(0, column - SHOWN_BEFORE)
  const piece = (code.split("\n")[line - 1] ?? "").slice(start, start + SHOWN_LENGTH)
  return `${message}\n\n> ${line} | ${piece}\n${" ".repeat(`> ${line} | `.length + column - start)}^`
}
