import { useState } from "react"
import { useAppStore } from "../../state/store.ts"
import { cx } from "../cx.ts"
import { AppLogo } from "./AppLogo.tsx"

interface Branding {
  readonly appName: string
  readonly logoUrl: string | undefined
  /** The team gives a name or a logo of its own. */
  readonly custom: boolean
}

export function useBranding(): Branding {
  const branding = useAppStore((state) => state.account?.orgConfig?.branding)
  return {
    appName: branding?.appName || "Pelmora",
    logoUrl: branding?.logoUrl || undefined,
    custom: Boolean(branding?.appName || branding?.logoUrl),
  }
}

/** The team's logo; our own when there is none or it cannot be loaded. */
export function BrandLogo({ size = 20, className }: { size?: number; className?: string }) {
  const { appName, logoUrl } = useBranding()
  const [failedUrl, setFailedUrl] = useState<string>()
  if (!logoUrl || logoUrl === failedUrl) return <AppLogo size={size} className={className} />
  return (
    <img
      className={cx("logo brand-image", className)}
      src={logoUrl}
      alt={appName}
      width={size}
      height={size}
      draggable={false}
      onError={() => setFailedUrl(logoUrl)}
    />
  )
}

export function BrandMark({ size = 20, className }: { size?: number; className?: string }) {
  const { appName, custom } = useBranding()
  return (
    <span className={cx("brand", className)}>
      <BrandLogo size={size} />
      <span className="cut">
        {appName}
        {custom && <small>powered by Pelmora</small>}
      </span>
    </span>
  )
}

export function PoweredByLine({ className }: { className?: string }) {
  const { appName, custom } = useBranding()
  return custom && <small className={className}>{appName} · powered by Pelmora</small>
}
