import { messageOf } from "../../common/failure.ts"
import type { JsonRecord } from "../../common/json.ts"

/** An operation whose failure is an answer with one sentence. */
export function answering<Args extends readonly unknown[]>(operation: (...args: Args) => object | Promise<object>) {
  return async (...args: Args): Promise<JsonRecord & { readonly ok: boolean }> => {
    try {
      return { ok: true, ...(await operation(...args)) }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }
}
