import { isRecord } from "../../common/json.ts"
import type { HiddenPage } from "../shell/shell.ts"
import program from "./page/pageProgram.ts?script"
import type { PageAnswer, PageRequest } from "./page/requests.ts"

const DEFAULT_LIMIT_MS = 8000

/**
 * Has a page answer one request. Fails with the page's own message, or when the page is too busy. Only a text comes with the
 * run itself: an object is asked for afterwards, when a form that was sent may have led to another page. Some old pages have
 * their own way to write a list as text, which is left out.
 */
export async function evalIn(
  page: HiddenPage,
  request: PageRequest,
  timeoutMs = DEFAULT_LIMIT_MS,
): Promise<PageAnswer> {
  const code = `(() => { let answer; const pmrRequest = ${JSON.stringify(request)}, pmrAnswer = (given) => { answer = given }; ${program}; return typeof answer.then === "function" ? answer : JSON.stringify(answer, function (name) { return this[name] }) })()`
  const given = await page.evaluate(code, { timeoutMs, userGesture: true })
  const answer = typeof given === "string" ? JSON.parse(given) : given
  return isRecord(answer) ? answer : { ok: false, error: "the page gave no answer" }
}

/** The same where a failure changes nothing. */
export async function askQuietly(
  page: HiddenPage,
  request: PageRequest,
  timeoutMs: number,
): Promise<PageAnswer | null> {
  const answer = await evalIn(page, request, timeoutMs).catch(() => null)
  return answer?.ok ? answer : null
}
