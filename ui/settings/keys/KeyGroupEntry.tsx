import { KeyRound, Plus, Trash2, X } from "lucide-react"
import { useEffect, useState } from "react"
import type { SavedKeyGroupListing, SavedKeyListing } from "../../../common/records/credentials.ts"
import { IconButton, isEnter } from "../../kit/index.ts"
import { daysAgoLabel } from "../dayPhrases.ts"
import { Entry } from "../Entry.tsx"

interface KeyGroupEntryProps {
  group: SavedKeyGroupListing
  isBusy: boolean
  onAdd: () => void
  onDelete: () => void
  onRemoveKey: (name: string) => void
  /** Given what was typed; "" takes the address away. */
  onAddress: (host: string) => void
}

export function KeyGroupEntry({ group, isBusy, onAdd, onDelete, onRemoveKey, onAddress }: KeyGroupEntryProps) {
  const { label, host, provider, vars } = group
  const [address, setAddress] = useState(host)
  useEffect(() => setAddress(host), [host])
  return (
    <Entry
      icon={<KeyRound className="i" />}
      name={label}
      actions={
        <>
          <IconButton title="Add another key to this app" onClick={onAdd}>
            <Plus className="i" />
          </IconButton>
          <IconButton title="Delete this app and all its keys" danger onClick={onDelete}>
            <Trash2 className="i" />
          </IconButton>
        </>
      }
    >
      <ul className="keys">
        {vars.length === 0 && <li>No keys in this set.</li>}
        {vars.map((key) => (
          <li key={key.name}>
            <code className="cut" title={key.name}>
              {key.name}
            </code>
            <code>••••{key.tail}</code>
            <small>{describeUse(key)}</small>
            <IconButton title="Delete" className="small" danger disabled={isBusy} onClick={() => onRemoveKey(key.name)}>
              <X className="i i14" />
            </IconButton>
          </li>
        ))}
      </ul>
      <label className="used-for">
        Used for
        <input
          className="bare-input"
          placeholder="Optional"
          title="The only place that a document in your Library may send these keys to"
          spellCheck={false}
          value={address}
          onChange={(event) => setAddress(event.currentTarget.value)}
          onKeyDown={(event) => isEnter(event) && event.currentTarget.blur()}
          onBlur={() => address.trim() !== host && onAddress(address.trim())}
        />
        {!host && !provider && <small>Needed only for documents in your Library.</small>}
      </label>
      {provider && <small className="text-ink-3">Also runs models — in your model menu under “{label}”.</small>}
    </Entry>
  )
}

function describeUse({ lastUsedAt, updatedAt, isUnreadable }: SavedKeyListing): string {
  if (isUnreadable) return "cannot be read on this computer: enter it again"
  return lastUsedAt ? `used ${daysAgoLabel(lastUsedAt)}` : `added ${daysAgoLabel(updatedAt)}`
}
