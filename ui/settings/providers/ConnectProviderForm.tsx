import { useState } from "react"
import type { ProviderCatalogEntry } from "../../../common/records/credentials.ts"
import { FormButtons, FormCard } from "../../kit/FormCard.tsx"
import { SelectField } from "../../kit/index.ts"

export interface NewProvider {
  readonly provider: ProviderCatalogEntry
  readonly name: string
  readonly key: string
}

interface ConnectProviderFormProps {
  catalog: readonly ProviderCatalogEntry[]
  providerId: string
  onProviderChange: (providerId: string) => void
  canSave: boolean
  isSaving: boolean
  onConnect: (wanted: NewProvider) => void
  onCancel: () => void
}

export function ConnectProviderForm({
  catalog,
  providerId,
  onProviderChange,
  canSave,
  isSaving,
  onConnect,
  onCancel,
}: ConnectProviderFormProps) {
  const [name, setName] = useState("")
  const [key, setKey] = useState("")
  const provider = catalog.find(({ id }) => id === providerId)

  const connect = () => {
    if (provider && key.trim() && canSave) onConnect({ provider, name, key })
  }

  return (
    <FormCard onSubmit={connect}>
      <div className="pair">
        <SelectField
          ariaLabel="Provider"
          value={providerId}
          options={catalog.map(({ id, label, offers }) => ({ value: id, label, hint: offers }))}
          menuWidth={300}
          onChange={onProviderChange}
        />
        <label className="field">
          <input
            aria-label="Name"
            placeholder={provider ? `Name it (default: ${provider.label})` : "Name it"}
            value={name}
            onChange={(event) => setName(event.currentTarget.value)}
          />
        </label>
      </div>
      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: the key is all that most people enter here
          autoFocus
          type="password"
          aria-label="API key"
          placeholder={`${provider?.envVar ?? "API key"} value`}
          autoComplete="off"
          spellCheck={false}
          value={key}
          onChange={(event) => setKey(event.currentTarget.value)}
        />
      </label>
      {provider && (
        <p>
          Saved as <code>{provider.envVar}</code>, so scripts the assistant writes can use it too. It also appears under
          API keys.
        </p>
      )}
      {provider?.note && <p>{provider.note}</p>}
      <FormButtons action="Connect" isBusy={isSaving} disabled={!canSave || !key.trim()} onCancel={onCancel} />
    </FormCard>
  )
}
