import { readFileSync } from "node:fs"
import { createContext, runInContext } from "node:vm"
import { recordOf } from "../../../common/json.ts"
import { shippedFile } from "../../shippedFile.ts"

interface ParseOptions {
  readonly sourceType: "module" | "script"
  readonly presets?: readonly unknown[]
}

export interface ScriptParser {
  /** Throws what is wrong with the code, with the place as "(line:column)". It never runs the code. */
  parse(code: string, options: ParseOptions): void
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
    const { transform } = recordOf(runInContext("Babel", context))
    if (typeof transform !== "function") return false
    return {
      parse(code, options) {
        transform(code, { code: false, ast: false, babelrc: false, configFile: false, ...options })
      },
    }
  } catch {
    return false
  }
}
