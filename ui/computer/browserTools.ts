import type { HostBridge } from "../../common/bridge.ts"
import { messageOf } from "../../common/failure.ts"
import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { toolError, toolOk } from "../../common/tools/result.ts"
import { getBridge } from "../bridge.ts"
import type { PageTool } from "../engine/tools/pageTool.ts"
import { browserToolSchemas } from "./browserToolSchemas.ts"

type Browser = HostBridge["browser"]

export const hasBrowserBridge = (browser: Browser): boolean =>
  typeof browser?.open === "function" && typeof browser.act === "function"

const BROWSER_SCREENSHOT_NOTE = "The screenshot follows as an image. Look at it before you describe the page."
const BROWSER_AFTER_ACTIONS_NOTE =
  "The screenshot after these actions follows as an image. Check that what you intended actually happened."
const BROWSER_MARKS_NOTE =
  "The controls are numbered in the screenshot and listed in `marks`; target one with `mark: n` in browser_act."

/** A script can hold what a model could not read: as much as a page gives at once. */
const MOST_CHARS = 200_000

/** The agent's own browser: each chat drives a page of its own. */
export const browserTools: PageTool = {
  schemas: browserToolSchemas,
  run: (name, args, { chatId, forScript }) =>
    runBrowserTool(name, forScript ? { max_chars: MOST_CHARS, ...args } : args, chatId, getBridge()?.browser),
}

/** Runs one call on the chat's page. Never fails. */
export async function runBrowserTool(
  name: string,
  args: JsonRecord,
  chatId: string,
  browser: Browser,
): Promise<ToolResult> {
  if (!browser || !hasBrowserBridge(browser)) return toolError("The browser is only available in the desktop app.")
  const page = chatId || "default"
  try {
    switch (name) {
      case "browser_open":
        return await open(browser, page, args)
      case "browser_act":
        return await act(browser, page, args)
      case "browser_read":
        return await read(browser, page, args)
      case "browser_close": {
        const answer = await browser.close?.(page)
        return toolOk({ closed: answer?.closed === true })
      }
      default:
        return toolError(`Unknown browser tool "${name}".`)
    }
  } catch (error) {
    return toolError(`browser tool failed: ${messageOf(error)}`)
  }
}

type OpenBrowser = NonNullable<Browser>

async function open(browser: OpenBrowser, page: string, args: JsonRecord): Promise<ToolResult> {
  const url = textOf(args.url).trim()
  if (!url) return toolError("browser_open requires a `url`.")
  const { width, height, wait_for, full_page, marks, screenshot, settle_ms, timeout_ms } = args
  const options = { url, width, height, wait_for, full_page, marks, screenshot, settle_ms, timeout_ms }
  const answer = await browser.open?.(page, options)
  if (!answer?.ok) return toolError(answer?.error || `Could not open ${url}.`)
  return shownPage(answer, ({ hasImage, hasMarks }) => [
    hasImage && BROWSER_SCREENSHOT_NOTE,
    hasMarks && BROWSER_MARKS_NOTE,
  ])
}

async function act(browser: OpenBrowser, page: string, args: JsonRecord): Promise<ToolResult> {
  const { actions, full_page, screenshot, marks } = args
  if (!listOf(actions).length) return toolError("browser_act requires a non-empty `actions` array.")
  const answer = await browser.act?.(page, { actions, full_page, screenshot, marks })
  if (!answer?.ok) return toolError(answer?.error || "The actions could not be run.")
  const results = listOf(answer.results).map(recordOf)
  // One that says why it was skipped came after the last that a call does.
  const left = results.filter(({ skipped, error }) => skipped === true && error)
  const others = results.filter((result) => !left.includes(result))
  const failed = others.filter(({ ok }) => ok === false).length
  return shownPage(answer, ({ hasImage, hasMarks }) => [
    left.length > 0 &&
      `Not everything has been done: the last ${left.length} of ${results.length} actions were too many for one call. Send them in another one.`,
    answer.stopped === true && "The user pressed Stop. What is marked as skipped has not been done.",
    failed > 0 &&
      !answer.stopped &&
      `${failed} of ${results.length} actions did not succeed — see \`results\`. If a selector missed, take a screenshot with \`marks: true\` and target by \`mark\`, or call browser_read with mode "elements", instead of guessing again.`,
    others.some(({ skipped }) => skipped) &&
      !answer.stopped &&
      "What is marked as skipped has not been done, since a step before it had failed.",
    hasMarks && BROWSER_MARKS_NOTE,
    hasImage && BROWSER_AFTER_ACTIONS_NOTE,
  ])
}

async function read(browser: OpenBrowser, page: string, args: JsonRecord): Promise<ToolResult> {
  const { mode, selector, max_chars } = args
  const answer = await browser.read?.(page, { mode, selector, max_chars })
  if (!answer?.ok) return toolError(answer?.error || "Could not read the page.")
  return { ok: true, result: JSON.stringify(answer) }
}

/** The picture goes beside the text, which says what to do with it. */
function shownPage(
  answer: JsonRecord,
  notes: (shown: { readonly hasImage: boolean; readonly hasMarks: boolean }) => readonly (string | false)[],
): ToolResult {
  const { images, body } = splitScreenshot(answer)
  const note = notes({ hasImage: images.length > 0, hasMarks: Array.isArray(body.marks) })
    .filter(Boolean)
    .join(" ")
  return {
    ok: true,
    result: JSON.stringify({ ...body, ...(note && { note }) }),
    ...(images.length > 0 && { images }),
  }
}

/** Parts the picture of an answer from the rest, which the model reads as text. */
export function splitScreenshot(answer: unknown): { images: string[]; body: Record<string, unknown> } {
  const { screenshot: picture, ...body } = isRecord(answer) ? answer : {}
  return { images: typeof picture === "string" && picture.startsWith("data:image/") ? [picture] : [], body }
}
