import type { EffortLevel } from "../../../common/records/models.ts"
import { cx } from "../../kit/index.ts"
import { effortLabels } from "../../models/effortLabels.ts"
import type { CardProps } from "./index.ts"
import { useModelName } from "./useModelName.ts"

const HIGH_PERCENT = 80
const shown = (number: number) => number.toLocaleString("en")

/** How full the model's memory of the chat is. */
export function StatsCard({ segment: { title, engine, stats, model, effort, note } }: CardProps<"stats">) {
  const name = useModelName(model)
  const level = effort && (effortLabels[effort as EffortLevel] ?? effort)
  const percent = stats ? Math.min(100, (stats.contextTokens / Math.max(1, stats.contextWindow)) * 100) : 0
  return (
    <div className="told stats">
      <header>
        <b>{title}</b> <small>- {engine}</small>
      </header>
      {note && <p>{note}</p>}
      {!note && stats && (
        <>
          <p>
            <b>{shown(stats.contextTokens)}</b> of {shown(stats.contextWindow)} tokens
            <i className={cx("progress", { high: percent > HIGH_PERCENT })}>
              <i style={{ width: `${percent}%` }} />
            </i>
          </p>
          <dl>
            <dt>Last turn</dt>
            <dd>
              {shown(stats.lastInputTokens)} in · {shown(stats.lastOutputTokens)} out
            </dd>
            <dt>Prompt cache</dt>
            <dd>
              {shown(stats.lastCacheReadTokens)} read · {shown(stats.lastCacheCreateTokens)} written
            </dd>
            <dt>Turns</dt>
            <dd>{shown(stats.turns)}</dd>
            {name && (
              <>
                <dt>Model</dt>
                <dd>{level ? `${name} · ${level}` : name}</dd>
              </>
            )}
          </dl>
        </>
      )}
    </div>
  )
}
