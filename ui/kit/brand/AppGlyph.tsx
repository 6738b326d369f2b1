import type { CSSProperties } from "react"
import { cx } from "../cx.ts"
import { LOGO_NODES, LOGO_OUTLINE, LOGO_VIEW_BOX, pulseOffset } from "./logoNodes.ts"

/** The mark in the colour of the text around it. It pulses where the agent is at work. */
export function AppGlyph({
  size = 16,
  className,
  pulse = false,
}: {
  size?: number
  className?: string
  pulse?: boolean
}) {
  return (
    <svg className={cx("glyph", className)} width={size} height={size} viewBox={LOGO_VIEW_BOX} aria-hidden="true">
      <polygon
        points={LOGO_OUTLINE}
        fill="none"
        stroke="currentColor"
        strokeOpacity={0.25}
        strokeWidth={1.4}
        strokeLinejoin="round"
      />
      {LOGO_NODES.map((node) => (
        <circle
          key={node.x}
          cx={node.x}
          cy={node.y}
          r={node.radius}
          fill="currentColor"
          opacity={node.tone === "mid" ? 0.75 : undefined}
          className={pulse ? "pmr-node" : undefined}
          style={pulse ? pulseStyle(node) : undefined}
        />
      ))}
    </svg>
  )
}

function pulseStyle(node: (typeof LOGO_NODES)[number]): CSSProperties {
  const { dx, dy } = pulseOffset(node)
  const variables = { "--pmr-dx": dx, "--pmr-dy": dy }
  return { animationDelay: `${node.delaySeconds}s`, ...variables }
}
