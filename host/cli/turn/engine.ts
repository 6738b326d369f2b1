import type { JsonRecord } from "../../../common/json.ts"
import type { CliEngineEvent, CliTurnRequest } from "../../../common/records/terminals.ts"

/** How one command-line agent runs a turn and what its output means. */
export interface Engine {
  readonly name: string
  args(turn: CliTurnOptions): readonly string[]
  /** What it reads from its standard input. An agent that reads none is given its prompt as `promptFile`. */
  input?(turn: CliTurnOptions): string
  /** Is called before the agent starts, with the user's home folder. */
  read(turn: CliTurnOptions, home: string): EngineReader | Promise<EngineReader>
  /** Advice for an agent that could not be started. */
  readonly installAdvice: string
  /** Advice for an agent that ended with such words, because nobody is signed in. */
  readonly signIn: { readonly words: RegExp; readonly advice: string }
}

export interface CliTurnOptions extends Omit<CliTurnRequest, `appendix${string}` | "memoryVaultIds"> {
  readonly appendSystemPromptFile?: string
  readonly promptFile?: string
  /** The session begins with this turn, though it may have its name already. */
  readonly isNewSession: boolean
}

/** The words that follow are a message of their own. */
export const NEW_MESSAGE = { type: "new_message" } as const

export type EngineOutput = CliEngineEvent | typeof NEW_MESSAGE

export type DoneEvent = Extract<CliEngineEvent, { readonly type: "done" }>

/** Reads the output of one turn, line by line. */
export interface EngineReader {
  /** The agent's session, as far as it is known. */
  readonly currentSession: string | null
  handleLine(line: JsonRecord): readonly EngineOutput[]
  /** Puts right what the agent's own last line leaves open. Never rejects. */
  complete?(done: DoneEvent): Promise<DoneEvent>
  /** Notices that only matter when the turn ends without a result. */
  readonly notices?: string
}

/** A count of tokens; 0 when the agent does not say. */
export const count = (value: unknown): number => (typeof value === "number" ? value : 0)
