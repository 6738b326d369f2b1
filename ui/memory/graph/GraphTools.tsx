import { Maximize, Minus, Pin, Plus } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import { IconButton } from "../../kit/index.ts"

interface GraphToolsProps {
  /** How many notes a search finds, while something is searched for. */
  foundCount: number | undefined
  zoom: number
  heldCount: number
  onZoom: (factor: number) => void
  onFit: () => void
  onReleaseAll: () => void
}

const STEP = 1.2

export function GraphTools({ foundCount, zoom, heldCount, onZoom, onFit, onReleaseAll }: GraphToolsProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps presses of its buttons from the graph
    <div
      className="graph-tools"
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {foundCount !== undefined && (
        <>
          <output>{countOf(foundCount, "match", "matches")}</output>
          <hr />
        </>
      )}
      <IconButton title="Zoom out" onClick={() => onZoom(1 / STEP)}>
        <Minus className="i i14" />
      </IconButton>
      <span>{Math.round(zoom * 100)}%</span>
      <IconButton title="Zoom in" onClick={() => onZoom(STEP)}>
        <Plus className="i i14" />
      </IconButton>
      <hr />
      <IconButton title="Fit to view" onClick={onFit}>
        <Maximize className="i i14" />
      </IconButton>
      {heldCount > 0 && (
        <>
          <hr />
          <IconButton
            className="counted"
            title={`${countOf(heldCount, "note")} placed by hand — click to let them float again (or double-click a single one)`}
            onClick={onReleaseAll}
          >
            <Pin className="i i14" /> {heldCount}
          </IconButton>
        </>
      )}
    </div>
  )
}
