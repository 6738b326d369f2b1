import { djb2 } from "../../../common/hash.ts"
import { smallModel } from "../../../common/models/ownModels.ts"
import { completeOnce } from "../../models/oneShot.ts"
import { quietly } from "../../state/quietly.ts"
import type { PanelTarget } from "./panelTargets.ts"

const ASSISTANT_HELPER_MODEL = smallModel.slug
const READ_CHARS = 8_000
const FALLBACK_CHARS = 600

/** How a build has ended stands at the end. */
const endOf = (text: string, chars: number): string => (text.length > chars ? `…${text.slice(-chars)}` : text)

/** By panel and output, so that nothing is summarised twice while the page lives. */
const panelSummaryCache = new Map<string, string>()

export async function summarizePanelOutput({ kind, label }: PanelTarget, text: string): Promise<string> {
  const key = `${kind}:${label}:${djb2(text).toString(36)}`
  const known = panelSummaryCache.get(key)
  if (known !== undefined) return known
  const user = `Panel "${label}" (${kind}) recent output:\n\n${endOf(text, READ_CHARS)}`
  const written = await quietly(completeOnce({ model: ASSISTANT_HELPER_MODEL, system: summaryPrompt(kind), user }))
  const summary = written?.trim() || endOf(text, FALLBACK_CHARS)
  panelSummaryCache.set(key, summary)
  return summary
}

const summaryPrompt = (kind: PanelTarget["kind"]): string =>
  `You condense the recent output of a ${kind} panel for an agent that conducts many panels. Write one to four tight sentences of plain prose: what state the panel is in now, its last meaningful result or error, and whether it has finished or waits for input. Ignore progress bars, redrawn lines, banners and decoration. No preamble, no Markdown, no quotation marks. When there is nothing meaningful yet, say so in one short sentence.`
