import type { ReactNode } from "react"
import { cx } from "../kit/index.ts"

interface EntryProps {
  icon: ReactNode
  name: ReactNode
  /** A tag beside the name. */
  mark?: ReactNode
  detail?: ReactNode
  actions?: ReactNode
  /** Switched off. */
  off?: boolean
  /** What is folded out below. */
  children?: ReactNode
}

/** One thing that the user has saved or connected, in a `ul.entries`. */
export function Entry({ icon, name, mark, detail, actions, off, children }: EntryProps) {
  return (
    <li className={cx("entry", { off })}>
      <div className="entry-head">
        <i className="tile-icon">{icon}</i>
        <div>
          <div className="entry-name">
            {typeof name === "string" ? (
              <b className="cut" title={name}>
                {name}
              </b>
            ) : (
              name
            )}
            {mark}
          </div>
          {detail && <small>{detail}</small>}
        </div>
        {actions && <div className="entry-actions">{actions}</div>}
      </div>
      {children && <div className="entry-more">{children}</div>}
    </li>
  )
}
