// What travels up through a script's evaluation instead of a value.

/** The script threw, or did something wrong; its `catch` sees the value. */
export class ScriptThrow {
  readonly value: unknown
  constructor(value: unknown) {
    this.value = value
  }
}

/** A limit, or the user's stop. No `catch` sees it. */
export class ScriptStop {
  readonly reason: string
  constructor(reason: string) {
    this.reason = reason
  }
}

export class BreakSignal {}
export class ContinueSignal {}

export class ReturnSignal {
  readonly value: unknown
  constructor(value: unknown) {
    this.value = value
  }
}
