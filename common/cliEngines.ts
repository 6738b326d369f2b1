import { FEATURES } from "./features.ts"
import type { CliEngineId } from "./records/chat.ts"

/** A coding agent on the user's computer that can run a chat's turns. */
export interface CliEngineFacts {
  readonly name: string
  readonly tagline: string
  readonly binary: string
  readonly installHint: string
  readonly streamsTokens: boolean
  /** What a chat can choose beside model and effort. */
  readonly options: readonly ("planMode" | "addDirs" | "persona")[]
}

export const GROK_DOWNLOAD_PAGE = "https://x.ai"

export const CLI_ENGINE_FACTS: Readonly<Record<CliEngineId, CliEngineFacts>> = {
  claude: {
    name: "Claude",
    tagline: "Runs on your Claude subscription",
    binary: "claude",
    installHint: "Install Claude Code and run `claude` once to sign in.",
    streamsTokens: true,
    options: ["planMode", "addDirs", "persona"],
  },
  codex: {
    name: "ChatGPT",
    tagline: "Runs on your ChatGPT subscription",
    binary: "codex",
    installHint: "npm install -g @openai/codex, then `codex login`.",
    streamsTokens: false,
    options: ["addDirs"],
  },
  grok: {
    name: "Grok",
    tagline: "Runs on your Grok subscription",
    binary: "grok",
    installHint: `Install Grok Build (${GROK_DOWNLOAD_PAGE}), then run \`grok\` once to sign in.`,
    streamsTokens: false,
    options: [],
  },
}

export const isCliEngine = (value: unknown): value is CliEngineId =>
  typeof value === "string" && Object.hasOwn(CLI_ENGINE_FACTS, value)

export const CLI_ENGINE_IDS: readonly CliEngineId[] = Object.keys(CLI_ENGINE_FACTS).filter(isCliEngine)

/** The page does not offer these, and the host does not run them. */
export const DISABLED_CLI_ENGINES: ReadonlySet<string> = new Set(
  CLI_ENGINE_IDS.filter((id) => !FEATURES.cliEngines.includes(id)),
)
