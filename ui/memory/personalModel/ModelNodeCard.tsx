import { X } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import { modelNoteKind } from "../../../common/notes/noteKinds.ts"
import { PersonalModelImprovementCard } from "../../chat/personalModel/PersonalModelImprovementCard.tsx"
import { dateText } from "../../kit/display/facts.ts"
import { IconButton, NamedIcon } from "../../kit/index.ts"
import { familyLabel } from "../../models/personalFamilies.ts"
import type { ModelNode } from "./modelNodes.ts"

const VREL_FACT_STATES: Readonly<Record<string, readonly [label: string, color: string]>> = {
  trained: ["In the weights", "#6AD4A3"],
  new: ["Queued for next sleep", "#E6B45C"],
  declined: ["Declined", "#9AA0A6"],
}

/** Stands in the drawer for a node that is no note. */
export function ModelNodeCard({ node: shown, onClose }: { node: ModelNode; onClose: () => void }) {
  const { node, model, item } = shown
  const { color, icon } = modelNoteKind
  const state = item?.status ?? "new"
  const [label, stateColor] = VREL_FACT_STATES[state] ?? [state, "#9AA0A6"]
  return (
    <div className="note-drawer">
      <header>
        <i className="kind-tile" style={{ background: `${color}26` }}>
          <NamedIcon name={icon} style={{ color }} />
        </i>
        <div>
          <h2 className="cut">{node.name}</h2>
          <small>{item ? `Learned by ${familyLabel(model.status.family)}` : "Your model"}</small>
        </div>
        <IconButton title="Close" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      <div className="note-body">
        {item && (
          <span className="tag" style={{ color: stateColor }}>
            {label}
          </span>
        )}
        <p>{explanation(shown)}</p>
        {!item && <PersonalModelImprovementCard family={model.status.family} modelId={model.status.id} />}
        <dl className="facts">
          {factsOf(shown).map(([name, value]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
        <small>Teach it more or manage what it learns from the model picker → Configure.</small>
      </div>
    </div>
  )
}

function explanation({ item }: ModelNode): string {
  if (!item) return "Your private model. It learns what you link to it while it improves overnight."
  if (item.status === "trained") return "This now lives in the model's weights, not as text that can be looked up."
  if (item.status === "declined") {
    return item.note ? `Skipped: ${item.note}` : "Training on this would not have helped the model."
  }
  return "This waits for the next overnight improvement."
}

type Fact = readonly [name: string, value: string | number]

function factsOf({ model: { status }, item }: ModelNode): readonly Fact[] {
  if (!item) {
    const queued: readonly Fact[] = status.items_new > 0 ? [["Queued", countOf(status.items_new, "item")]] : []
    return [["Version", `v${status.version}`], ["Learned", countOf(status.items_trained, "item")], ...queued]
  }
  const { source, chars, created_at } = item
  return [
    ["Source", source ?? ""],
    ["Size", formatCharCount(chars ?? 0)],
    ["Shared", created_at ? dateText(created_at) : ""],
  ]
}

const formatCharCount = (chars: number): string =>
  chars >= 10_000 ? `${Math.round(chars / 1000)}k chars` : `${chars.toLocaleString()} chars`
