interface Binding {
  value: unknown
  readonly constant: boolean
  /** Its text has grown by `+=` since it was last read, and is still in pieces. */
  isPieced?: boolean
}

/** The variables of one block, function or loop. */
export class ScriptScope {
  readonly vars = new Map<string, Binding>()
  readonly parent: ScriptScope | null

  constructor(parent: ScriptScope | null = null) {
    this.parent = parent
  }

  lookup(name: string): Binding | null {
    for (let scope: ScriptScope | null = this; scope; scope = scope.parent) {
      const binding = scope.vars.get(name)
      if (binding) return binding
    }
    return null
  }

  declare(name: string, value: unknown, constant: boolean): void {
    this.vars.set(name, { value, constant })
  }

  /** New variables with the same names and values. */
  copy(): ScriptScope {
    const scope = new ScriptScope(this.parent)
    for (const [name, binding] of this.vars) scope.vars.set(name, { ...binding })
    return scope
  }
}
