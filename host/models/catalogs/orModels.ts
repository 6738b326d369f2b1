import { isRecord, listOf, recordOf, textOf } from "../../../common/json.ts"
import type { OpenRouterModel } from "../../../common/records/models.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"
import { httpFetch } from "../../http.ts"
import { lowerTexts, perMillion, thousands } from "./modelFacts.ts"

/** Every model that OpenRouter knows; the last good list while it cannot be reached, null when there never was one. */
export async function getOpenRouterModels(
  address: string | null,
  cacheFile: string,
): Promise<readonly OpenRouterModel[] | null> {
  const models = address ? await fetchModels(address) : []
  if (models.length > 0) {
    writeJson(cacheFile, { fetchedAt: Date.now(), models })
    return models
  }
  const cached = recordOf(readJson<unknown>(cacheFile, null)).models
  return Array.isArray(cached) ? cached : null
}

async function fetchModels(address: string): Promise<readonly OpenRouterModel[]> {
  try {
    const response = await httpFetch(address, { headers: { Accept: "application/json" }, timeoutMs: 12_000 })
    return response.ok ? listOf(recordOf(await response.json()).data).flatMap((entry) => normalize(entry) ?? []) : []
  } catch {
    return []
  }
}

/** Null for an entry without a slug. */
export function normalize(entry: unknown): OpenRouterModel | null {
  const { id, name, context_length, top_provider, pricing, reasoning, supported_parameters, architecture } =
    recordOf(entry)
  const slug = textOf(id).trim()
  if (!slug) return null
  const parameters = lowerTexts(supported_parameters)
  const details = recordOf(reasoning)
  const reasons = isRecord(reasoning) || parameters.includes("reasoning") || parameters.includes("reasoning_effort")
  const efforts = effortsOf(details.supported_efforts, parameters)
  const modalities = recordOf(architecture).input_modalities
  return {
    id: slug,
    ...splitName(textOf(name).trim() || slug, slug),
    contextK: thousands(context_length) ?? thousands(recordOf(top_provider).context_length),
    inUsd: perMillion(recordOf(pricing).prompt, 2),
    outUsd: perMillion(recordOf(pricing).completion, 2),
    reasoning: reasons,
    audioIn: Array.isArray(modalities) ? lowerTexts(modalities).includes("audio") : null,
    efforts,
    defaultEffort: textOf(details.default_effort) || null,
    reasoningToggle: reasons && !efforts,
    reasoningMandatory: details.mandatory === true,
  }
}

function effortsOf(supported: unknown, parameters: readonly string[]): readonly string[] | null {
  if (Array.isArray(supported)) return supported.filter((level) => typeof level === "string")
  return parameters.includes("reasoning_effort") ? ["low", "medium", "high"] : null
}

/** "Vendor: Model" holds across the list; a name without it takes its vendor from the slug. */
function splitName(name: string, slug: string): { readonly name: string; readonly provider: string } {
  const colon = name.indexOf(": ")
  if (colon > 0) return { name: name.slice(colon + 2).trim(), provider: name.slice(0, colon).trim() }
  const slash = slug.indexOf("/")
  return { name, provider: slash > 0 ? slug.slice(0, slash) : "Other" }
}
