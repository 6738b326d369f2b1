import { FEATURES } from "../../../common/features.ts"
import type { ModelInfo } from "../../../common/records/models.ts"
import type { PersonalModelRecord } from "../../../common/records/personalModel.ts"
import { callServer } from "../../account/callServer.ts"
import { featuredModels } from "../../models/featuredModels.ts"
import { familyLabel, PERSONAL_FAMILIES } from "../../models/personalFamilies.ts"
import { getRequestOrgId } from "../../models/requestOrg.ts"
import { changedChat, withFields } from "../changes.ts"
import { quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"
import type { WorkspaceState } from "../workspaceState.ts"

/** The models that the server trains for the user. In a build without them nothing here does anything. */
export interface PersonalModelActions {
  /** Loads them, and what their last improvements brought. */
  refreshVrel: () => Promise<void>
  /** Does not show the family's latest report again. */
  markVrelReportSeen: (family: string) => void
  /** At the model with this id on the server, or "new" for one that it has not made yet. */
  openVrelSettings: (idOrNew: string) => void
}

export const personalModelActions: Slice<PersonalModelActions> = (set, get) => ({
  async refreshVrel() {
    if (!FEATURES.vrel || !get().account) return
    const orgId = getRequestOrgId() ?? null
    const models = await quietly(callServer("vrelListModels", orgId))
    if (!models) return set((state) => ({ models: withModelsInUse(state) }))
    const families = [...new Set(models.map(({ family }) => family))]
    const reports = await Promise.all(
      families.map(async (family) => {
        const report = await quietly(callServer("vrelSleepReport", orgId, family))
        return report ? [[family, report] as const] : []
      }),
    )
    set((state) => ({
      models: withFamilies([...featuredModels, ...models.map(modelRow)]),
      ...withMadeModels(state, models),
      vrel: Object.fromEntries(models.map((model) => [model.slug, model])),
      vrelReports: Object.fromEntries(reports.flat()),
    }))
  },

  markVrelReportSeen(family) {
    const report = get().vrelReports[family]
    if (!report) return
    get().patchSettings({ vrelSeenReports: { ...get().settings.vrelSeenReports, [family]: report.job_id } })
  },

  // They stand in the graph of the memory, with all that they have learned.
  openVrelSettings(idOrNew) {
    if (!FEATURES.vrel) return
    set({ vrelToOpen: idOrNew })
    get().setNav("memory")
  },
})

/** A model that the server has not made yet, or does not tell of now. */
const unlistedRow = (id: string): ModelInfo => {
  const family = PERSONAL_FAMILIES.find((one) => id.startsWith(one)) ?? id
  return {
    id,
    provider: "Pelmora",
    name: familyLabel(family),
    orSlug: `pelmora/${id}`,
    tier: 1,
    effort: [],
    isVrel: true,
    vrelFamily: family,
  }
}

/** The server makes a family's model when it is first used. */
const withFamilies = (rows: readonly ModelInfo[]): readonly ModelInfo[] => [
  ...rows,
  ...PERSONAL_FAMILIES.filter((family) => !rows.some(({ vrelFamily }) => vrelFamily === family)).map(unlistedRow),
]

/** While the server does not answer, the chats keep their models, and the menu of each asks again. */
function withModelsInUse({ models, chats }: Pick<WorkspaceState, "models" | "chats">): readonly ModelInfo[] {
  const used = new Set(Object.values(chats).flatMap(({ model }) => (/^vrel-\d/.test(model) ? model : [])))
  const missing = [...used].filter((id) => !models.some((row) => row.id === id))
  return [...models, ...missing.map(unlistedRow)]
}

/** Whoever has begun with a family goes on with the model that the server has made for it. */
function withMadeModels(
  { chats, lastChatConfig }: Pick<WorkspaceState, "chats" | "lastChatConfig">,
  models: readonly PersonalModelRecord[],
): Pick<WorkspaceState, "chats" | "lastChatConfig"> {
  const madeFor = (id: string): string =>
    models.some(({ slug }) => slug === id) ? id : (models.find(({ family }) => family === id)?.slug ?? id)
  const begun = Object.values(chats).filter(({ model }) => madeFor(model) !== model)
  const changed = begun.map((chat) => [chat.id, changedChat(chat, { model: madeFor(chat.model) })] as const)
  return {
    chats: changed.length > 0 ? { ...chats, ...Object.fromEntries(changed) } : chats,
    lastChatConfig: withFields(lastChatConfig, { model: madeFor(lastChatConfig.model) }),
  }
}

const modelRow = ({ id, slug, family, name }: PersonalModelRecord): ModelInfo => ({
  id: slug,
  provider: "Pelmora",
  name,
  orSlug: `pelmora/${slug}`,
  tier: 1,
  effort: [],
  isVrel: true,
  vrelFamily: family,
  vrelDbId: id,
})
