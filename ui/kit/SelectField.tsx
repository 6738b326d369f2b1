import { Check, ChevronDown } from "lucide-react"
import { type ReactNode, useRef, useState } from "react"
import { AnchoredPopover } from "./AnchoredPopover.tsx"
import { cx } from "./cx.ts"

export interface SelectOption<Value extends string> {
  readonly value: Value
  readonly label: string
  readonly icon?: ReactNode
  readonly hint?: string
  readonly disabled?: boolean
  /** Tooltip of its row. */
  readonly title?: string
}

export interface SelectFieldProps<Value extends string> {
  value: Value | ""
  options: readonly SelectOption<Value>[]
  onChange: (value: Value) => void
  placeholder?: string
  /** A framed field, or a compact text button without a frame. */
  variant?: "input" | "ghost"
  size?: "md" | "sm"
  align?: "left" | "right"
  menuWidth?: number
  disabled?: boolean
  className?: string
  title?: string
  ariaLabel?: string
}

export function SelectField<Value extends string>({
  value,
  options,
  onChange,
  placeholder = "Select…",
  variant = "input",
  size = "md",
  align = "left",
  menuWidth,
  disabled,
  className,
  title,
  ariaLabel,
}: SelectFieldProps<Value>) {
  const field = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const chosen = options.find((option) => option.value === value)

  return (
    <>
      <button
        ref={field}
        type="button"
        className={cx("field select", { small: size === "sm", bare: variant === "ghost" }, className)}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-label={ariaLabel && `${ariaLabel}: ${chosen?.label ?? placeholder}`}
        title={title}
        disabled={disabled}
        onClick={() => setIsOpen(!isOpen)}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return
          event.preventDefault()
          setIsOpen(true)
        }}
      >
        {chosen?.icon}
        <span className={cx("cut", !chosen && "placeholder")}>{chosen?.label ?? placeholder}</span>
        <ChevronDown className="i i14" />
      </button>
      <AnchoredPopover
        anchorRef={field}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        align={align}
        width={menuWidth}
        matchWidth={menuWidth === undefined}
        className="choices"
        role="listbox"
        label={ariaLabel ?? title}
      >
        {options.map((option) => (
          <button
            key={option.value}
            type="button"
            role="option"
            aria-selected={option.value === value}
            className="item"
            disabled={option.disabled}
            title={option.title}
            onClick={() => {
              onChange(option.value)
              setIsOpen(false)
            }}
          >
            {option.icon}
            <span className="cut">
              {option.label}
              {option.hint && <small>{option.hint}</small>}
            </span>
            {option.value === value && <Check className="i" />}
          </button>
        ))}
      </AnchoredPopover>
    </>
  )
}
