import { countedTokens } from "../../../common/models/contextOverflow.ts"
import type { ModelMessage, ToolSchema } from "../../../common/records/models.ts"
import { estimateContextTokens, textTokens } from "./messageSize.ts"

/** Only a text without a single long word has so many tokens. More was counted twice. */
const MAX_DENSITY = 4

/**
 * How much the model's window holds. Sizes are estimated from characters. Figures and code have more tokens than that,
 * which shows in what a provider reports of a request.
 */
export class ContextRoom {
  #windowTokens: number
  readonly #toolTokens: number
  #density = 1

  constructor(windowTokens: number, tools: readonly ToolSchema[] = []) {
    this.#windowTokens = windowTokens
    this.#toolTokens = tools.length ? textTokens(JSON.stringify(tools)) : 0
  }

  /** The estimate that messages may have, for a request with them and the tools to fill this share of the window. */
  messageTokens(share: number): number {
    return this.tokens(share) - this.#toolTokens
  }

  /** This share of the window, in estimated tokens. */
  tokens(share: number): number {
    return (share * this.#windowTokens) / this.#density
  }

  /** Takes over what the provider has counted in a request with these messages. */
  learn(messages: readonly ModelMessage[], countedTokens: number): void {
    const estimated = estimateContextTokens(messages) + this.#toolTokens
    this.#density = Math.min(Math.max(countedTokens / estimated, 1), MAX_DENSITY)
  }

  /** A request with these messages was refused as too long. Most providers say how long it was, and what they take. */
  shrinkBelow(messages: readonly ModelMessage[], refusal: string): void {
    const counted = countedTokens(refusal)
    if (counted) {
      this.#windowTokens = Math.min(this.#windowTokens, counted.limit)
      this.learn(messages, counted.sent)
    } else {
      const refused = (estimateContextTokens(messages) + this.#toolTokens) * this.#density
      this.#windowTokens = Math.min(this.#windowTokens, refused) * REFUSED_FRACTION
    }
  }
}

/** For a provider that does not say how far it was above the limit. */
const REFUSED_FRACTION = 0.7
