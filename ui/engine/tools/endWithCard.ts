import type { MessageSegment } from "../../../common/records/chat.ts"
import { toolOk } from "../../../common/tools/result.ts"
import type { EngineRun } from "../turn/engineRun.ts"

const NOBODY_ANSWERS =
  "ERROR: Nobody is watching this scheduled run, so nobody can answer, and no card was shown. Do not ask again. Go on: decide with what you have, do what can be done, and say in your reply what you assumed and what was left undone."

/** Ends the turn with a card whose answer is the user's next message. Where nobody is there to answer, the turn goes on. */
export function endWithCard(
  run: Pick<EngineRun, "turn" | "reply" | "endAfterCall">,
  card: MessageSegment,
  note: string,
) {
  if (run.turn.unattended) return { ok: false, result: NOBODY_ANSWERS }
  run.reply.addSegment(card)
  run.endAfterCall()
  return toolOk({ shown: true, note })
}
