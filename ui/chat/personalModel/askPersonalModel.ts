import type { ApiResult } from "../../../common/records/account.ts"
import { getBridge } from "../../bridge.ts"
import { getRequestOrgId } from "../../models/requestOrg.ts"
import { answered } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

/** Which of the account's models is meant. */
export interface PersonalModelTarget {
  readonly family: string
  /** None before the server has made the model. */
  readonly modelId: string | undefined
}

/** Calls a method of the server that concerns one model. `own` are the arguments before those that name it. */
export async function askPersonalModel<Answer = unknown>(
  { family, modelId }: PersonalModelTarget,
  method: string,
  own: readonly unknown[] = [],
  limit?: number,
): Promise<ApiResult<Answer>> {
  const target = [getRequestOrgId() ?? null, family, modelId ?? null]
  const answer = await answered(getBridge()?.api?.(method, ...own, ...target, ...(limit === undefined ? [] : [limit])))
  // What the answer holds is agreed with the server.
  return (answer as ApiResult<Answer> | undefined) ?? { ok: false, error: "" }
}

/** Nothing is said where nobody knows why. */
export function warn(text: string): void {
  if (text) useAppStore.getState().pushToast({ kind: "warn", text })
}
