/**
 * The evaluation of one piece of a script. It yields what it waits for: the evaluation of another piece, or something
 * outside the script.
 *
 * These are generators and not async functions for two reasons. Deep recursion grows a list here, not the page's stack.
 * And a promise would call any `then` that it finds on a script's value, which would let a script hold up the run for
 * ever.
 */
export type Evaluation<Result = unknown> = Generator<Evaluation | Outside, Result, unknown>

/** A wait for something that no script made: a tool's answer, a moment of time. */
export class Outside {
  readonly promise: Promise<unknown>
  constructor(promise: Promise<unknown>) {
    this.promise = promise
  }
}

/** Carries an evaluation to its end. The value comes in a record, for the same reason as above. */
export async function drive(
  evaluation: Evaluation,
  pauseIfDue: () => Promise<void> | undefined,
): Promise<{ readonly value: unknown }> {
  const waiting: Evaluation[] = []
  let current = evaluation
  let value: unknown
  let failure: { readonly error: unknown } | null = null
  while (true) {
    const pause = pauseIfDue()
    if (pause) await pause
    try {
      const step: IteratorResult<Evaluation | Outside, unknown> = failure
        ? current.throw(failure.error)
        : current.next(value)
      failure = null
      value = undefined
      if (step.done) {
        value = step.value
        const parent = waiting.pop()
        if (!parent) return { value }
        current = parent
      } else if (step.value instanceof Outside) {
        try {
          value = await step.value.promise
        } catch (error) {
          failure = { error }
        }
      } else {
        waiting.push(current)
        current = step.value
      }
    } catch (error) {
      const parent = waiting.pop()
      if (!parent) throw error
      failure = { error }
      current = parent
    }
  }
}
