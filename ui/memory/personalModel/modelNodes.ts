import { countOf } from "../../../common/countOf.ts"
import type { MemoryNote } from "../../../common/records/memory.ts"
import type { LearnedItem, PersonalModelStatus } from "../../../common/records/personalModel.ts"
import { familyLabel } from "../../models/personalFamilies.ts"

export interface PersonalModel {
  readonly status: PersonalModelStatus
  readonly items: readonly LearnedItem[]
}

/** A node of the graph that is no note: a model, or something that it has learned. */
export interface ModelNode {
  readonly node: Omit<MemoryNote, "type"> & { readonly type: "model" }
  readonly model: PersonalModel
  readonly item?: LearnedItem
}

const MAX_TITLE = 80

const itemExcerpts: Readonly<Record<string, string>> = {
  trained: "In the model's weights",
  declined: "Declined - the model already knew this",
}

/** Each model with what it has learned around it. Their names differ from those of all notes. */
export function buildModelNodes(
  models: readonly PersonalModel[],
  notes: readonly MemoryNote[],
  now: number,
): readonly ModelNode[] {
  const taken = new Set(notes.map(({ name }) => name.toLowerCase()))
  const freeName = (wanted: string) => {
    let name = wanted
    for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${wanted} (${number})`
    taken.add(name.toLowerCase())
    return name
  }
  const plain = { type: "model", scope: "global", tags: [], bytes: 0 } as const
  return models.flatMap((model): readonly ModelNode[] => {
    const { name, family, ready, version, items_trained } = model.status
    const hub = freeName(name || familyLabel(family))
    const learned = model.items.map((item): ModelNode => {
      const made = Date.parse(item.created_at ?? "") || now
      const node = {
        ...plain,
        name: freeName((item.title || "Untitled").slice(0, MAX_TITLE)),
        ...{ created: made, updated: made, links: [], backlinks: [hub] },
        excerpt: itemExcerpts[item.status ?? "new"] ?? "Queued for the next sleep",
      }
      return { node, model, item }
    })
    const node = {
      ...plain,
      ...{ name: hub, created: now, updated: now, links: learned.map((one) => one.node.name), backlinks: [] },
      excerpt: `Your private model - ${ready ? `v${version}, learned from ${countOf(items_trained, "item")}` : "nothing learned yet"}`,
    }
    return [{ node, model }, ...learned]
  })
}
