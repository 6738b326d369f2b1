import { isRecord, recordOf } from "../../../common/json.ts"
import type { EffortLevel } from "../../../common/records/models.ts"
import { readJson } from "../../files/jsonFile.ts"
import { writeAtomic } from "../../files/writeAtomic.ts"
import { httpFetch } from "../../http.ts"
import { knownEfforts, lowerTexts, type ModelFacts, readPriceList } from "./modelFacts.ts"
import { lastPart, openRouterSlugs, priceListKeys, trimHostSuffix } from "./modelKeys.ts"

const STALE_MS = 6 * 60 * 60 * 1000

export interface ModelCatalog {
  /** Waits for a first price list; an old one serves while a newer one is fetched behind it. Never fails. */
  ready(): Promise<void>
  /** Never fails: without an answer the list in force stays. */
  refresh(): Promise<void>
  /** Answers at once from what is there; null for a model that nobody has heard of. */
  lookup(provider: string, id: string): ModelFacts | null
  /** Takes the effort levels of a list of OpenRouter models. */
  setOrModels(models: unknown): void
  readonly fetchedAt: number
  readonly size: number
}

/**
 * What models on the user's own keys cost, hold and accept, from two public lists. It is never in the way of a message.
 */
export function createCatalog({ file, address }: { file: () => string; address: string | null }): ModelCatalog {
  let prices: ReadonlyMap<string, ModelFacts> | null = null
  let fetchedAt = 0
  let isLoaded = false
  let running: Promise<void> | null = null
  const effortsBySlug = new Map<string, readonly EffortLevel[]>()
  /** Null: two vendors offer different levels under this name. */
  const effortsByName = new Map<string, readonly EffortLevel[] | null>()

  function load(): void {
    if (isLoaded) return
    isLoaded = true
    const cached = recordOf(readJson<unknown>(file(), null))
    if (!isRecord(cached.models)) return
    // The file is our own and written whole.
    prices = new Map(Object.entries(cached.models as Record<string, ModelFacts>))
    fetchedAt = typeof cached.fetchedAt === "number" ? cached.fetchedAt : 0
  }

  async function download(): Promise<void> {
    load()
    const fetched = address ? await fetchLiteLlm(address) : null
    if (!fetched) return
    prices = fetched
    fetchedAt = Date.now()
    const text = JSON.stringify({ fetchedAt, models: Object.fromEntries(fetched) })
    await writeAtomic(file(), text).catch(() => {
      // The next start fetches the list again.
    })
  }

  function refresh(): Promise<void> {
    running ??= download().finally(() => {
      running = null
    })
    return running
  }

  function listedEfforts(provider: string, id: string): readonly EffortLevel[] {
    const name = lastPart(id.toLowerCase())
    const found = [
      ...openRouterSlugs(provider, id).map((slug) => effortsBySlug.get(slug)),
      effortsByName.get(name),
      effortsByName.get(trimHostSuffix(name)),
    ]
    return found.find((levels) => levels) ?? []
  }

  return {
    async ready() {
      load()
      if (!prices) await refresh()
      else if (Date.now() - fetchedAt > STALE_MS) void refresh()
    },
    refresh,
    lookup(provider, id) {
      load()
      const key = priceListKeys(provider, id).find((candidate) => prices?.has(candidate))
      const priced = key === undefined ? undefined : prices?.get(key)
      const listed = listedEfforts(provider, id)
      if (!priced && listed.length === 0) return null
      const efforts = knownEfforts([...(priced?.efforts ?? []), ...listed])
      return {
        tools: true,
        endpoints: [],
        audioIn: null,
        defaultEffort: null,
        ...priced,
        // The lists differ by what they leave out, and a level offered wrongly is repaired when it is refused.
        efforts,
        reasoning: priced?.reasoning === true || efforts.length > 0,
      }
    },
    setOrModels(models) {
      for (const model of Array.isArray(models) ? models : []) {
        const { id, efforts } = recordOf(model)
        const levels = knownEfforts(lowerTexts(efforts))
        if (typeof id !== "string" || !id || levels.length === 0) continue
        const slug = id.toLowerCase()
        const name = lastPart(slug)
        const known = effortsByName.get(name)
        effortsBySlug.set(slug, levels)
        effortsByName.set(name, known === undefined || known?.join() === levels.join() ? levels : null)
      }
    },
    get fetchedAt() {
      load()
      return fetchedAt
    },
    get size() {
      load()
      return prices?.size ?? 0
    },
  }
}

async function fetchLiteLlm(address: string): Promise<ReadonlyMap<string, ModelFacts> | null> {
  try {
    const response = await httpFetch(address, { headers: { Accept: "application/json" }, timeoutMs: 20_000 })
    const prices = response.ok ? readPriceList(await response.json()) : null
    return prices?.size ? prices : null
  } catch {
    return null
  }
}
