import { messageOf } from "../../../common/failure.ts"
import { byoModelId } from "../../../common/models/byoModelId.ts"
import { type ModelPrices, priceOf } from "../../../common/models/cost.ts"
import { fittingModel } from "../../../common/models/fittingModel.ts"
import { AuthError, HttpError, ReportedFailure } from "../../../common/models/modelErrors.ts"
import { PROVIDERS, type ProviderDef, type ProviderId } from "../../../common/models/providers.ts"
import { isOutsidePlan, isTransientNetError, isUsedUp, shortReason } from "../../../common/models/retryRules.ts"
import type { EngineEvent, ModelRequest } from "../../../common/records/models.ts"
import type { ApiClient } from "../../api/index.ts"
import type { ModelCatalog } from "../catalogs/modelCatalog.ts"
import { type CompletionHooks, streamCompletion } from "./engine.ts"
import type { TurnRequest } from "./turnRequest.ts"

/** Where a key group's models are reached. Its headers hold the key, so it never leaves the host. */
export interface ProviderEndpoint {
  readonly base: string
  readonly headers: Readonly<Record<string, string>>
  readonly provider: ProviderId
  readonly label: string
}

/** What a turn needs of the user's saved keys. */
export interface OwnKeys {
  /** Null for a group that no longer runs models. Read afresh at every call. */
  providerEndpoint(groupId: string): ProviderEndpoint | null
  providerProtocol(groupId: string, model: string): "chat" | "responses"
  providerModels(groupId: string): Promise<readonly { readonly id: string }[]>
  /** Of the models that were listed in this run. */
  modelPrices(groupId: string): ModelPrices
}

interface TurnSources {
  readonly envVault: OwnKeys
  readonly catalog: Pick<ModelCatalog, "lookup">
  readonly api: Pick<ApiClient, "apiBase" | "getAccessToken" | "getGuestToken" | "refresh"> | null
}

/** Runs one model request of the page, on the user's own key or on the account, and ends it with `done`. */
export async function runModelTurn(
  request: ModelRequest,
  onEvent: (event: EngineEvent) => void,
  signal: AbortSignal,
  sources: TurnSources,
): Promise<void> {
  const { byoGroup, ...plain } = request
  const { turn, hooks, peer } = byoGroup ? ownKeyTurn(plain, byoGroup, sources) : await accountTurn(plain, sources)
  try {
    onEvent({ type: "done", ...(await streamCompletion(turn, onEvent, signal, hooks)) })
  } catch (error) {
    const isOutside = error instanceof HttpError && isOutsidePlan(error)
    if (!byoGroup || !isOutside) throw inUsersWords(error, peer)
    const model = await otherModel(byoGroup, request.model, sources.envVault)
    if (!model) throw error
    const [from, to] = [byoModelId(byoGroup, request.model), byoModelId(byoGroup, model)]
    onEvent({ type: "fallback", from, to, reason: shortReason(error) })
    await runModelTurn({ ...request, model }, onEvent, signal, sources)
  }
}

const outsidePlan = new Set<string>()

/** Which of the key's models answers in place of one that its plan does not have. */
async function otherModel(group: string, refused: string, envVault: OwnKeys): Promise<string | undefined> {
  outsidePlan.add(byoModelId(group, refused))
  const listed = await envVault.providerModels(group).catch(() => [])
  const offered = listed.map(({ id }) => id).filter((id) => !outsidePlan.has(byoModelId(group, id)))
  return fittingModel(refused, offered)
}

function inUsersWords(error: unknown, peer: string): unknown {
  if (error instanceof AuthError) return new Error("Your session expired. Please sign in again.")
  if (error instanceof HttpError) {
    const hint = isTooSmallPlan(error) ? SMALL_PLAN : isUsedUp(error) && USED_UP
    // The message and the hint are shown in one paragraph.
    return hint ? new Error(`${error.message.replace(/\w$/, "$&.")}\n\n${hint}`) : error
  }
  // The HTTP client says no more than "fetch failed" or "terminated".
  if (error instanceof ReportedFailure || !isTransientNetError(error)) return error
  const isAway = messageOf(error) === "fetch failed"
  const what = isAway ? `Could not reach ${peer}.` : "The connection broke off in the middle of the answer."
  return new Error(`${what} Check your internet connection.`)
}

/** A single request is larger than what the plan allows in a minute. */
const isTooSmallPlan = ({ status, detail }: HttpError) => status === 413 && /per minute|TPM/.test(detail)
const SMALL_PLAN =
  "Your message is not what is too long: each one carries Pelmora’s instructions and tools, some 20,000 tokens, and this plan takes fewer in a minute. A larger plan, or a key of another provider, helps."
const USED_UP =
  "This is the limit of a whole day, so a short wait does not help. Another model, or a key of another provider, does."

interface RoutedTurn {
  readonly turn: TurnRequest
  readonly hooks?: CompletionHooks
  /** Whom it goes to, as a sentence names them. */
  readonly peer: string
}

// What the page may have put into the host's own fields is overwritten on both routes.

function ownKeyTurn(request: TurnRequest, group: string, { envVault, catalog }: TurnSources): RoutedTurn {
  const endpoint = envVault.providerEndpoint(group)
  if (!endpoint) {
    throw new Error("That API key is no longer set up to run models. Check Settings → Connections → Model providers.")
  }
  const provider: ProviderDef = PROVIDERS[endpoint.provider]
  const facts = catalog.lookup(endpoint.provider, request.model)
  const byo = {
    ...provider,
    base: endpoint.base,
    headers: endpoint.headers,
    responses: envVault.providerProtocol(group, request.model) === "responses",
    reasoning: facts?.reasoning ?? true,
    price: priceOf(request.model, envVault.modelPrices(group)) ?? facts ?? undefined,
  }
  return { turn: { ...request, byo, apiBase: undefined, accessToken: undefined }, peer: provider.label }
}

async function accountTurn(request: TurnRequest, { api }: TurnSources): Promise<RoutedTurn> {
  const accessToken = (await api?.getAccessToken()) ?? (isWelcome(request) ? await api?.getGuestToken() : null)
  if (!api || !accessToken) throw new Error("Not signed in. Sign in to use Pelmora.")
  return {
    turn: { ...request, byo: undefined, apiBase: api.apiBase, accessToken },
    peer: "the server",
    hooks: {
      async refreshAccessToken() {
        await api.refresh()
        return api.getAccessToken()
      },
      async serverAddress() {
        await api.getAccessToken()
        return api.apiBase
      },
    },
  }
}

/** The welcome conversation comes before the first sign-in. */
const isWelcome = ({ tools = [] }: TurnRequest) => tools.some((tool) => tool.function.name === "finish_onboarding")
