import type { Launch } from "../../launch.ts"

/** Where the lists come from that tell what models cost and can do. Neither needs a key. */
interface PublicLists {
  readonly prices: string | null
  readonly openRouter: string | null
}

/** A test run asks nobody, unless it names an address of its own. */
export function publicLists({ harness }: Launch, env: NodeJS.ProcessEnv): PublicLists {
  const ownKeyPrices = "https://raw.githubusercontent.com/BerriAI/litellm/main/model_prices_and_context_window.json"
  const openRouterBase = env.PMR_OPENROUTER_BASE || (harness ? null : "https://openrouter.ai")
  return {
    prices: env.PMR_PRICE_LIST || (harness ? null : ownKeyPrices),
    openRouter: openRouterBase && `${openRouterBase}/api/v1/models`,
  }
}
