import { useState } from "react"
import { Button, Spinner } from "../../kit/index.ts"
import { NameField } from "../NameField.tsx"

interface NewVaultFormProps {
  isWorking: boolean
  onCreate: (name: string) => void
  onCancel: () => void
}

export function NewVaultForm({ isWorking, onCreate, onCancel }: NewVaultFormProps) {
  const [name, setName] = useState("")
  const canCreate = name.trim() !== "" && !isWorking
  const create = () => {
    if (canCreate) onCreate(name.trim())
  }
  return (
    <div className="buttons">
      <NameField
        value={name}
        label="Vault name"
        placeholder="Vault name, e.g. Acme Corp"
        onChange={setName}
        onSave={create}
        onCancel={onCancel}
      />
      <Button disabled={!canCreate} onClick={create}>
        {isWorking && <Spinner />} Create
      </Button>
      <Button variant="subtle" onClick={onCancel}>
        Cancel
      </Button>
    </div>
  )
}
