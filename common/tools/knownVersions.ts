import type { ToolMeta } from "../records/tools.ts"

/** The versions of texts that each agent has last read or written. Users and other agents write them too. */
export class KnownVersions {
  readonly #known = new Map<string, string>()

  note(agent: ToolMeta, text: string, version: string): void {
    this.#known.set(keyOf(agent, text), version)
  }

  find(agent: ToolMeta, text: string): string | undefined {
    return this.#known.get(keyOf(agent, text))
  }
}

const keyOf = ({ chatId = "", subAgentId = "" }: ToolMeta, text: string): string => `${chatId} ${subAgentId} ${text}`

/** Told to a model that would replace what others have written and it has not read. */
export const mustBeRead = (text: string): Error =>
  new Error(
    `Nothing was written: ${text} was changed since you read it, or you have not read it yet. Read all of it first, so that nothing in it is lost.`,
  )
