import type { AnyNode, Pattern } from "acorn"
import type { ScriptScope } from "./scriptScope.ts"

interface Definition {
  readonly name: string
  readonly params: readonly Pattern[]
  readonly body: AnyNode
  readonly scope: ScriptScope
}

/** Kept apart from the function itself, so that a script finds nothing of the interpreter on its own functions. */
const definitions = new WeakMap<ScriptClosure, Definition>()

/** A function written in a script. */
export class ScriptClosure {
  constructor(definition: Definition) {
    definitions.set(this, definition)
    Object.freeze(this)
  }

  /** Functions are left out of JSON. */
  toJSON(): undefined {
    return undefined
  }
}

export const definitionOf = (fn: ScriptClosure): Definition => definitions.get(fn)!
