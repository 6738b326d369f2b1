import { FEATURES } from "../../../common/features.ts"
import type { ModelInfo } from "../../../common/records/models.ts"
import type { PersonalModelRecord } from "../../../common/records/personalModel.ts"
import { callServer } from "../../account/callServer.ts"
import { featuredModels } from "../../models/featuredModels.ts"
import { getRequestOrgId } from "../../models/requestOrg.ts"
import { quietly } from "../quietly.ts"
import type { Slice } from "../slice.ts"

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
    if (!models) return
    const families = [...new Set(models.map(({ family }) => family))]
    const reports = await Promise.all(
      families.map(async (family) => {
        const report = await quietly(callServer("vrelSleepReport", orgId, family))
        return report ? [[family, report] as const] : []
      }),
    )
    set({
      models: [...featuredModels, ...models.map(modelRow)],
      vrel: Object.fromEntries(models.map((model) => [model.slug, model])),
      vrelReports: Object.fromEntries(reports.flat()),
    })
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
