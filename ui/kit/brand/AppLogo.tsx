import { useId } from "react"
import { cx } from "../cx.ts"
import { LOGO_NODES, LOGO_OUTLINE, LOGO_VIEW_BOX } from "./logoNodes.ts"

// The user may pick any accent, and the mark has to be seen in a dark one as well.
const ACCENT = "oklch(from rgb(var(--accent)) max(l, 0.7) c h)"
const BRIGHT = "oklch(from rgb(var(--accent-2)) max(l, 0.76) c h)"

/** The mark in the accent colours. */
export function AppLogo({ size = 24, className }: { size?: number; className?: string }) {
  const gradient = useId()
  const fills = { grad: `url(#${gradient})`, mid: ACCENT, bright: BRIGHT }
  return (
    <svg
      className={cx("logo", className)}
      width={size}
      height={size}
      viewBox={LOGO_VIEW_BOX}
      role="img"
      aria-label="Pelmora"
    >
      <linearGradient id={gradient} x1="0" y1="0" x2="1" y2="1">
        <stop stopColor={BRIGHT} />
        <stop offset="1" stopColor={ACCENT} />
      </linearGradient>
      <polygon
        points={LOGO_OUTLINE}
        fill="none"
        stroke={ACCENT}
        strokeOpacity={0.22}
        strokeWidth={1.2}
        strokeLinejoin="round"
      />
      {LOGO_NODES.map((node) => (
        <circle key={node.x} cx={node.x} cy={node.y} r={node.radius} fill={fills[node.tone]} />
      ))}
    </svg>
  )
}
