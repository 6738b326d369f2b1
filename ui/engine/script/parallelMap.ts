import type { ScriptBudget } from "./budget.ts"
import { drive, type Evaluation, Outside } from "./evaluation.ts"
import type { ScriptCall } from "./interpreter.ts"
import { ScriptClosure } from "./scriptClosure.ts"
import { ScriptStop } from "./signals.ts"

const DEFAULT_WIDTH = 4
const MAX_WIDTH = 12

/** `parallel(items, fn, limit)`: several calls of a function under way at once, their answers in the items' order. */
export function* parallelMap(
  [list, fn, width]: readonly unknown[],
  call: ScriptCall,
  fail: (message: string) => never,
  budget: ScriptBudget,
): Evaluation {
  if (!Array.isArray(list)) return fail("parallel() takes an array as its first argument")
  const items: readonly unknown[] = list
  if (!(fn instanceof ScriptClosure) && typeof fn !== "function") {
    return fail("parallel() takes a function as its second argument")
  }
  const workers = Math.min(Math.max(Math.trunc(Number(width) || DEFAULT_WIDTH), 1), MAX_WIDTH, items.length)
  const answers: unknown[] = new Array(items.length).fill(undefined)
  budget.count(answers)
  let next = 0
  let failure: { readonly signal: unknown } | null = null

  async function work(): Promise<void> {
    while (!failure && next < items.length) {
      const index = next++
      try {
        answers[index] = (await drive(call(fn, [items[index], index]), budget.pauseIfDue)).value
      } catch (signal) {
        // A stop counts for more than an ordinary failure that came before it.
        if (!failure || signal instanceof ScriptStop) failure = { signal }
      }
    }
  }

  yield new Outside(Promise.all(Array.from({ length: workers }, work)).then(() => undefined))
  if (failure) throw (failure as { readonly signal: unknown }).signal
  return answers
}
