import { isProvider, PROVIDERS } from "../../../common/models/providers.ts"

/** Keys of the price list that may describe the model, best first; a dated snapshot also tries its undated name. */
export function priceListKeys(provider: string, id: string): string[] {
  const name = id.toLowerCase()
  const undated = name.replace(/[-@](\d{8}|\d{4}-\d{2}-\d{2})$/, "")
  const prefixes = isProvider(provider) ? PROVIDERS[provider].pricePrefixes : [""]
  return [...new Set([name, undated])].flatMap((form) => prefixes.map((prefix) => prefix + form))
}

/** OpenRouter slugs that may be the model, best first. */
export function openRouterSlugs(provider: string, id: string): string[] {
  const vendor = isProvider(provider) && PROVIDERS[provider].vendor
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
