import { Link } from "lucide-react"
import { isEnter } from "../kit/index.ts"

interface LinkFieldProps {
  value: string
  onChange: (text: string) => void
  onEnter: () => void
}

/** Where a link or code is pasted that somebody has sent. */
export function LinkField({ value, onChange, onEnter }: LinkFieldProps) {
  return (
    <label className="field">
      <Link className="i" />
      <input
        data-autofocus
        inputMode="url"
        autoCapitalize="off"
        autoCorrect="off"
        spellCheck={false}
        aria-label="Link or code"
        placeholder="https://… or the code"
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
        onKeyDown={(event) => isEnter(event) && onEnter()}
      />
    </label>
  )
}
