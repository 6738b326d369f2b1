/** How the price list spells the models of each provider: prefixes in the order in which they are tried. */
const LITELLM_PREFIXES: Readonly<Record<string, readonly string[]>> = {
  openai: ["", "openai/"],
  anthropic: ["", "anthropic/"],
  google: ["gemini/", ""],
  xai: ["xai/", ""],
  deepseek: ["", "deepseek/"],
  mistral: ["mistral/", ""],
  groq: ["groq/"],
  together: ["together_ai/", "together/"],
  fireworks: ["fireworks_ai/", "fireworks/"],
  cerebras: ["cerebras/"],
  perplexity: ["perplexity/"],
  openrouter: ["openrouter/"],
  moonshot: ["moonshot/", ""],
  zai: ["zai/", ""],
  minimax: ["minimax/", ""],
  dashscope: ["dashscope/", "qwen_ai_platform/", "qwencloud/"],
  cohere: ["cohere/", ""],
  nebius: ["nebius/"],
  deepinfra: ["deepinfra/"],
  novita: ["novita/"],
  sambanova: ["sambanova/"],
  nscale: ["nscale/"],
  baseten: ["baseten/"],
  scaleway: ["scaleway/"],
  friendli: ["friendliai/", "friendli/"],
  vercel: ["vercel_ai_gateway/"],
  crusoe: ["crusoe/"],
}

/** OpenRouter's name for a provider that serves its own models. */
const OR_VENDORS: Readonly<Record<string, string | undefined>> = {
  openai: "openai",
  anthropic: "anthropic",
  google: "google",
  xai: "x-ai",
  deepseek: "deepseek",
  mistral: "mistralai",
  perplexity: "perplexity",
  moonshot: "moonshotai",
  zai: "z-ai",
  minimax: "minimax",
  dashscope: "qwen",
  cohere: "cohere",
}

/** Keys of the price list that may describe the model, best first; a dated snapshot also tries its undated name. */
export function priceListKeys(provider: string, id: string): string[] {
  const name = id.toLowerCase()
  const undated = name.replace(/[-@](\d{8}|\d{4}-\d{2}-\d{2})$/, "")
  const prefixes = LITELLM_PREFIXES[provider] ?? [""]
  return [...new Set([name, undated])].flatMap((form) => prefixes.map((prefix) => prefix + form))
}

/** OpenRouter slugs that may be the model, best first. */
export function openRouterSlugs(provider: string, id: string): string[] {
  const vendor = OR_VENDORS[provider]
  const name = id.toLowerCase()
  return [
    ...(vendor ? [`${vendor}/${lastPart(name)}`] : []),
    ...(name.includes("/") ? [name, trimHostSuffix(name)] : []),
  ]
}

export const lastPart = (id: string): string => id.slice(id.lastIndexOf("/") + 1)

/** Without a host's tag for precision, speed or price, none of which changes how the model reasons. */
export const trimHostSuffix = (id: string): string =>
  id.replace(/[:@].*$/s, "").replace(/-(fp8|fp4|fp16|bf16|int8|int4|awq|gptq|turbo|fast|free|instruct)$/i, "")
