import { useState } from "react"
import { hexToRgba } from "../../../common/hexToRgba.ts"
import { connectorAccent } from "../../models/connectors.ts"
import { cx } from "../cx.ts"
import { BRAND_LOGO_COMPONENTS } from "./brandLogos.tsx"

const logoFiles = import.meta.glob<string>("../app-logos/*.svg", {
  eager: true,
  query: "?url&no-inline",
  import: "default",
})

/** App id to the address of its logo. */
const APP_LOGOS: ReadonlyMap<string, string> = new Map(
  Object.entries(logoFiles).map(([path, url]) => [path.slice(path.lastIndexOf("/") + 1, -".svg".length), url]),
)

interface AppIconProps {
  id: string
  name?: string | undefined
  size?: number
  className?: string
}

/** A connected app: its drawn mark, its logo, or its letter. */
export function AppIcon({ id, name, size = 18, className }: AppIconProps) {
  const [hasFailed, setHasFailed] = useState(false)
  const BrandLogo = BRAND_LOGO_COMPONENTS.get(id)
  if (BrandLogo) return <BrandLogo size={size} className={className} />
  const logo = APP_LOGOS.get(id)
  if (!logo || hasFailed) return <LetterTile id={id} name={name} size={size} />
  return (
    <img
      className={cx("logo brand-image", className)}
      src={logo}
      alt=""
      width={size}
      height={size}
      style={{ borderRadius: Math.round(size * 0.22) }}
      onError={() => setHasFailed(true)}
    />
  )
}

function LetterTile({ id, name, size = 18 }: Omit<AppIconProps, "className">) {
  const tint = connectorAccent(id)
  const letter =
    (name || id)
      .replace(/[^a-z\d]/i, "")
      .charAt(0)
      .toUpperCase() || "?"
  return (
    <span
      className="letter-tile"
      aria-hidden="true"
      style={{
        width: size,
        height: size,
        borderRadius: size * 0.28,
        background: hexToRgba(tint, 0.22),
        color: tint,
        fontSize: Math.round(size * 0.58),
      }}
    >
      {letter}
    </span>
  )
}
