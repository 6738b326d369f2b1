import { Check, Pencil, Trash2 } from "lucide-react"
import { type ReactNode, useState } from "react"
import { Spinner, TextBox } from "../../kit/index.ts"
import { BottomSheet, MobileButton, MobileIconButton, SheetChoice } from "../kit/index.ts"

interface WritingFormProps {
  isNew?: boolean | undefined
  nameLabel: string
  name: string
  namePlaceholder?: string
  onName: (name: string) => void
  text: string
  textPlaceholder: string
  onText: (text: string) => void
  /** There is nothing to go back to from a new text. */
  onCancel?: (() => void) | undefined
  /** What kind of text it is. */
  children: ReactNode
}

/** Writes a note, or an entry of the Company Brain. */
export function WritingForm({ isNew, nameLabel, onName, onText, onCancel, children, ...fields }: WritingFormProps) {
  const { name, namePlaceholder = nameLabel, text, textPlaceholder } = fields
  return (
    <div className="phone-form">
      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: what is new begins with its name
          autoFocus={isNew}
          aria-label={nameLabel}
          placeholder={namePlaceholder}
          value={name}
          onChange={({ currentTarget }) => onName(currentTarget.value)}
        />
      </label>
      <div className="pills">{children}</div>
      <label className="field area">
        <TextBox
          aria-label="Text"
          placeholder={textPlaceholder}
          value={text}
          onChange={({ currentTarget }) => onText(currentTarget.value)}
        />
      </label>
      {onCancel && (
        <MobileButton tone="quiet" onClick={onCancel}>
          Cancel
        </MobileButton>
      )}
    </div>
  )
}

interface Kind<Key extends string> {
  readonly key: Key
  readonly label: string
  readonly hint: string
  readonly color?: string
}

interface KindPillProps<Key extends string> {
  title: string
  kinds: readonly Kind<Key>[]
  value: Key
  onChange: (key: Key) => void
}

export function KindPill<Key extends string>({ title, kinds, value, onChange }: KindPillProps<Key>) {
  const [isChoosing, setIsChoosing] = useState(false)
  const close = () => setIsChoosing(false)
  const chosen = kinds.find(({ key }) => key === value)
  return (
    <>
      <button type="button" onClick={() => setIsChoosing(true)}>
        <KindDot color={chosen?.color} /> {chosen?.label ?? value}
      </button>
      <BottomSheet open={isChoosing} onClose={close} title={title}>
        {kinds.map(({ key, label, hint, color }) => (
          <SheetChoice
            key={key}
            label={label}
            hint={hint}
            icon={<KindDot color={color} />}
            chosen={key === value}
            onClick={() => {
              onChange(key)
              close()
            }}
          />
        ))}
      </BottomSheet>
    </>
  )
}

const KindDot = ({ color }: { color: string | undefined }) =>
  color && <i className="kind-dot" style={{ background: color }} />

interface WritingActionsProps {
  isEditing: boolean
  isSaving: boolean
  onSave: () => void
  onDelete: () => void
  onEdit: () => void
}

/** What stands in the head, while one writes and while one reads. */
export function WritingActions({ isEditing, isSaving, onSave, onDelete, onEdit }: WritingActionsProps) {
  if (isEditing) return <SaveAction isSaving={isSaving} onSave={onSave} />
  return (
    <>
      <MobileIconButton label="Delete" onClick={onDelete}>
        <Trash2 className="i i20" />
      </MobileIconButton>
      <MobileIconButton label="Edit" tone="accent" onClick={onEdit}>
        <Pencil className="i i20" />
      </MobileIconButton>
    </>
  )
}

export function SaveAction({ isSaving, onSave }: Pick<WritingActionsProps, "isSaving" | "onSave">) {
  return (
    <MobileIconButton label="Save" tone="accent" onClick={onSave}>
      {isSaving ? <Spinner /> : <Check className="i i20" />}
    </MobileIconButton>
  )
}
