import "./pickers.css"
import { type ReactNode, useRef, useState } from "react"
import { AnchoredPopover, cx } from "../../kit/index.ts"

interface PickerButtonProps {
  /** The tooltip, and the name for screen readers together with what is chosen. */
  title: string
  /** What is chosen, in words. */
  chosen?: string
  /** What the button shows. */
  children: ReactNode
  menu: (close: () => void) => ReactNode
  menuWidth?: number
  menuClassName?: string
  /** A panel that holds more than choices. */
  menuRole?: "menu" | "dialog"
  /** Only an icon: the class of icon buttons, and whether it stands for something that is on. */
  iconOnly?: boolean
  active?: boolean
  fullWidth?: boolean
}

/** A button of the message box that opens a menu above itself. */
export function PickerButton({
  title,
  chosen,
  children,
  menu,
  menuWidth,
  menuClassName,
  menuRole = "menu",
  iconOnly,
  active,
  fullWidth,
}: PickerButtonProps) {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const close = () => setIsOpen(false)
  return (
    <>
      <button
        ref={button}
        type="button"
        className={cx(iconOnly ? "icon-button" : "picker", { on: isOpen || active, wide: fullWidth })}
        title={title}
        aria-label={chosen ? `${title}: ${chosen}` : title}
        aria-haspopup={menuRole}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {children}
      </button>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={close}
        width={menuWidth}
        className={cx("picker-menu", menuClassName)}
        role={menuRole}
        label={title}
      >
        {isOpen && menu(close)}
      </AnchoredPopover>
    </>
  )
}
