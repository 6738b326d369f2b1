import { extractJsonObject, recordOf, textOf } from "../../common/json.ts"

/** What is behind the words in which a command-line agent has failed. */
export interface CliError {
  readonly kind: "version_outdated" | "auth" | "model_unsupported" | "rate_limit" | "unknown"
  readonly message: string
  /** The refused model, where the agent names it. */
  readonly modelId?: string
}

/** The first kind whose words occur counts. */
const kinds: readonly (readonly [CliError["kind"], readonly RegExp[]])[] = [
  [
    "version_outdated",
    [
      /requires a newer version|please upgrade|upgrade (?:the|to the) latest|out[ -]of[ -]date/i,
      /update (?:your |the )?(?:cli|codex|claude|grok)\b/i,
    ],
  ],
  [
    "auth",
    [
      /\b401\b|invalid authentication|authentication[ _]failed|unauthorized|session has expired/i,
      /not (?:logged|signed)[ -]?in|please (?:re-?)?(?:log|sign)[ -]?in|run [`']?\w+ (?:auth )?login/i,
      /(?:invalid|expired)[^.]{0,24}credential|oauth[^.]{0,24}(?:expired|invalid)/i,
    ],
  ],
  [
    "model_unsupported",
    [
      /not supported when using|unknown model|invalid model|model_not_found|no such model|issue with the selected model/i,
      // The point in "gpt-5.5" ends no sentence.
      /model(?:[^.]|\.(?=\S)){0,40}not (?:supported|available|found)/i,
      /model(?:[^.]|\.(?=\S)){0,27}(?:retired|deprecated)/i,
    ],
  ],
  ["rate_limit", [/rate[ _]?limit|\b429\b|overloaded|too many requests|quota|usage limit/i]],
]

export function classifyCliError(text: string): CliError {
  const message = extractErrorMessage(text)
  const said = message || text
  const kind = kinds.find(([, patterns]) => patterns.some((pattern) => pattern.test(said)))?.[0] ?? "unknown"
  const modelId = kind === "model_unsupported" ? modelIdFromCliError(said) : undefined
  return { kind, message, ...(modelId && { modelId }) }
}

/** Agents pass on what a server answers, often as JSON behind a status. */
function extractErrorMessage(text: string): string {
  const { error, message } = extractJsonObject(text) ?? {}
  const said = [recordOf(error).message, message, error].map((value) => textOf(value).trim()).find(Boolean)
  return said ?? text.replace(/\s+/g, " ").trim()
}

const NAME = "[\"']([\\w.:/-]+)[\"']"

function modelIdFromCliError(text: string): string | undefined {
  const patterns = [new RegExp(`${NAME}\\s*model`, "i"), new RegExp(`model\\s+${NAME}`, "i"), /["']([\w.:/-]{2,})["']/]
  return patterns.map((pattern) => pattern.exec(text)?.[1]).find(Boolean)
}
