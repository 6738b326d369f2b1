import type { JsonRecord } from "../../../common/json.ts"
import type { CliEngineEvent, CliTurnRequest } from "../../../common/records/terminals.ts"

/** How one command-line agent runs a turn and what its output means. */
export interface Engine {
  readonly name: string
  args(turn: EngineTurn): readonly string[]
  /** What it reads from its standard input; the arguments hold the prompt of an agent that reads none. */
  input?(turn: EngineTurn): string
  read(turn: EngineTurn): EngineReader
  /** Advice for an agent that could not be started. */
  readonly installAdvice: string
  /** Advice for an agent that ended with such words, because nobody is signed in. */
  readonly signIn: { readonly words: RegExp; readonly advice: string }
}

export interface EngineTurn extends Omit<CliTurnRequest, `appendix${string}` | "memoryVaultIds"> {
  readonly appendSystemPromptFile?: string
}

/** Reads the output of one turn, line by line. */
export interface EngineReader {
  /** The agent's session, as far as it is known. */
  readonly sessionId: string | null
  take(line: JsonRecord): readonly CliEngineEvent[]
  /** Notices that only matter when the turn ends without a result. */
  readonly notices?: string
}

const MAX_RESULT_CHARS = 4000

export const toolResult = (text: string): string => text.slice(0, MAX_RESULT_CHARS)

/** A count of tokens; 0 when the agent does not say. */
export const count = (value: unknown): number => (typeof value === "number" ? value : 0)
