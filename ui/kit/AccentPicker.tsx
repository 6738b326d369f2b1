import { Check, Pipette } from "lucide-react"
import type { CSSProperties } from "react"
import { DEFAULT_ACCENT } from "../../common/records/settings.ts"
import { useAppStore } from "../state/store.ts"
import { cx } from "./index.ts"

/** Also offered as the colour of a team. */
export const ACCENT_SWATCHES = [
  ["#6AD4A3", "Green"],
  ["#7AA2F7", "Blue"],
  ["#B8A4FF", "Violet"],
  ["#E6B45C", "Amber"],
  ["#E5728A", "Rose"],
  ["#82C8E5", "Sky"],
] as const

export function AccentPicker() {
  const accent = useAppStore((state) => state.settings.accent)
  const { patchSettings } = useAppStore.getState()
  // From then on the user's colour wins over that of a team.
  const choose = (colour: string) => patchSettings({ accent: colour, accentUserSet: true })
  const isOwn = !ACCENT_SWATCHES.some(([colour]) => colour === accent)
  return (
    <div className="swatches">
      {ACCENT_SWATCHES.map(([colour, name]) => (
        <button
          key={colour}
          type="button"
          title={name}
          aria-label={name}
          aria-pressed={colour === accent}
          className={cx({ on: colour === accent })}
          style={inColour(colour)}
          onClick={() => choose(colour)}
        >
          {colour === accent && <Check className="i i14" />}
        </button>
      ))}
      <label
        className={cx("exact", { on: isOwn })}
        title="Pick an exact color"
        style={isOwn ? inColour(accent) : undefined}
      >
        <input
          type="color"
          aria-label="Pick an exact color"
          value={/^#[\da-f]{6}$/i.test(accent) ? accent : DEFAULT_ACCENT}
          onChange={(event) => choose(event.currentTarget.value)}
        />
        {isOwn ? <Check className="i i14" /> : <Pipette className="i i14" />}
      </label>
    </div>
  )
}

function inColour(colour: string): CSSProperties {
  return { "--c": colour } as CSSProperties
}
