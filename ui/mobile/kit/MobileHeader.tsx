import { ChevronLeft } from "lucide-react"
import type { ReactNode } from "react"
import { cx, wholeTextWhenCut } from "../../kit/index.ts"
import { MobileIconButton } from "./MobileIconButton.tsx"

interface MobileHeaderProps {
  title: string
  sub?: string | undefined
  onBack?: () => void
  actions?: ReactNode
  /** Anything but "bar" has no line below. */
  tone?: "bar" | "plain"
}

/** The bar of a screen that lies over a tab. */
export function MobileHeader({ title, sub, onBack, actions, tone = "bar" }: MobileHeaderProps) {
  return (
    <header className={cx("phone-head", { plain: tone !== "bar", first: !onBack })}>
      {onBack && (
        <MobileIconButton label="Back" onClick={onBack}>
          <ChevronLeft className="i i20" />
        </MobileIconButton>
      )}
      <div>
        <h1 onMouseEnter={wholeTextWhenCut}>{title}</h1>
        {sub && <small className="cut">{sub}</small>}
      </div>
      {actions}
    </header>
  )
}
