import type { ReactNode, RefObject } from "react"
import { cx } from "../../kit/index.ts"

interface MobileScreenProps {
  /** Stays at the top while the rest scrolls. */
  bar?: ReactNode
  children: ReactNode
  /** Lists reach further to the edges than texts. */
  flush?: boolean
  body?: RefObject<HTMLDivElement | null>
}

export function MobileScreen({ bar, children, flush = false, body }: MobileScreenProps) {
  return (
    <div className="phone-screen">
      {bar}
      <div ref={body} className={cx("phone-body", { flush })}>
        {children}
      </div>
    </div>
  )
}
