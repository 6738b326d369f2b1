import { type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import { getBridge } from "../bridge.ts"
import { quietly } from "../state/quietly.ts"

interface ResolvedSteps {
  /** One for each step, as the page or the program tells of it. */
  readonly controls: readonly unknown[]
  /** The programs of a desktop that the steps would touch. */
  readonly apps: readonly string[]
}

/** What the steps of a `browser_act` or `desktop_act` mean, whatever they call it; nothing where the host cannot tell. */
export async function resolveSteps(name: string, args: JsonRecord, caller: string): Promise<ResolvedSteps> {
  const { actions, window, where } = args
  const { browser, desktop } = getBridge() ?? {}
  const answer = await quietly(
    name === "browser_act"
      ? browser?.resolve?.(caller || "default", { actions })
      : desktop?.resolve?.({ actions, window, where, caller }),
  )
  return {
    controls: listOf(answer?.controls),
    apps: listOf(answer?.apps).flatMap((app) => textOf(recordOf(app).process) || []),
  }
}

/** A web page closes when it is idle, which it is not while a question about it is open. */
export async function whilePageStays<Answer>(name: string, caller: string, answer: Promise<Answer>): Promise<Answer> {
  if (name !== "browser_act") return answer
  const asking = setInterval(() => void resolveSteps(name, {}, caller), 60_000)
  try {
    return await answer
  } finally {
    clearInterval(asking)
  }
}
