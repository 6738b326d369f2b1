import { type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react"
import { AnchoredPopover, cx, MenuGroup } from "../../kit/index.ts"

export interface TypedMenuRow {
  readonly key: string
  readonly section: string
  readonly icon?: ReactNode
  readonly label: string
  /** Beside the label, smaller. */
  readonly note: string
  /** It may have nothing to do with the typed word, so Enter does not take it unasked. */
  readonly isFarFetched?: boolean
  readonly pick: () => void
}

interface TypedMenuProps {
  /** The text box, which keeps the focus and whose keys move through the rows. */
  box: RefObject<HTMLTextAreaElement | null>
  anchorRef: RefObject<HTMLElement | null>
  label: string
  rows: readonly TypedMenuRow[]
  onClose: () => void
}

/** A menu that opens by typing: the arrows move, Enter or Tab pick, Escape closes it alone. */
export function TypedMenu({ box, anchorRef, label, rows, onClose }: TypedMenuProps) {
  const [wanted, setWanted] = useState("")
  const active = rows.find(({ key }) => key === wanted) ?? rows.find(({ isFarFetched }) => !isFarFetched)
  const menuId = useId()
  const rowId = (key: string) => `${menuId}${key}`

  const latest = useRef({ rows, active })
  useEffect(() => {
    latest.current = { rows, active }
  })
  useEffect(() => {
    const element = box.current
    if (!element) return
    // On the element itself, so that the box does not see the keys that the menu takes.
    const onKeyDown = (event: KeyboardEvent) => {
      const { rows, active } = latest.current
      if (!rows[0] || event.isComposing || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return
      const at = active ? rows.indexOf(active) : -1
      if (event.key === "ArrowDown") setWanted(rows[(at + 1) % rows.length]!.key)
      else if (event.key === "ArrowUp") setWanted(rows.at(Math.max(at, 0) - 1)!.key)
      else if (event.key === "Tab" || (event.key === "Enter" && active)) (active ?? rows[0]).pick()
      else return
      event.preventDefault()
      event.stopPropagation()
    }
    element.addEventListener("keydown", onKeyDown)
    return () => element.removeEventListener("keydown", onKeyDown)
  }, [box])

  // What the box says of its menu to those who do not see it.
  const activeId = active && `${menuId}${active.key}`
  useEffect(() => {
    const element = box.current
    if (!element || !activeId) return
    element.setAttribute("aria-controls", menuId)
    element.setAttribute("aria-activedescendant", activeId)
    document.getElementById(activeId)?.scrollIntoView({ block: "nearest" })
    return () => {
      element.removeAttribute("aria-controls")
      element.removeAttribute("aria-activedescendant")
    }
  }, [box, menuId, activeId])

  return (
    <AnchoredPopover
      anchorRef={anchorRef}
      open={rows.length > 0}
      onClose={onClose}
      placement="up"
      matchWidth
      className="typed-menu"
    >
      <div id={menuId} className="choices" role="listbox" aria-label={label}>
        {[...new Set(rows.map(({ section }) => section))].map((section) => (
          <MenuGroup key={section} label={section}>
            {rows
              .filter((row) => row.section === section)
              .map((row) => (
                <button
                  key={row.key}
                  id={rowId(row.key)}
                  type="button"
                  role="option"
                  tabIndex={-1}
                  aria-selected={row === active}
                  className={cx("item", row === active && "is-hover")}
                  onMouseDown={(event) => event.preventDefault()}
                  onMouseMove={() => setWanted(row.key)}
                  onClick={row.pick}
                >
                  {row.icon}
                  <b className="cut">{row.label}</b>
                  <small className="cut">{row.note}</small>
                </button>
              ))}
          </MenuGroup>
        ))}
      </div>
    </AnchoredPopover>
  )
}
