import { Plus, Trash2, X } from "lucide-react"
import { useCallback, useEffect, useRef, useState } from "react"
import type { ConnectorAccount } from "../../../common/records/terminals.ts"
import { getBridge } from "../../bridge.ts"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { Button, IconButton, Spinner } from "../../kit/index.ts"
import { type Connector, connectorChipStyle } from "../../models/connectors.ts"
import { quietly, wait } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { NameField } from "../NameField.tsx"

const ADD_ATTEMPTS = 45
const ADD_PAUSE_MS = 2_000

/** The accounts that the user has linked with one app. */
export function ConnectorAccountsList({ connector: { id, name } }: { connector: Connector }) {
  const [accounts, setAccounts] = useState<readonly ConnectorAccount[] | null>(null)
  const [renaming, setRenaming] = useState<{ readonly connectionId: string; readonly text: string } | null>(null)
  const [newName, setNewName] = useState<string | null>(null)
  const [isAdding, setIsAdding] = useState(false)
  const isOpen = useRef(true)
  const { connectConnector, refreshConnectorStatus } = useAppStore.getState()
  const { connectors } = getBridge() ?? {}

  const load = useCallback(async () => {
    const answer = await quietly(getBridge()?.connectors?.accounts?.(id))
    if (isOpen.current) setAccounts(answer?.accounts ?? [])
  }, [id])
  useEffect(() => {
    isOpen.current = true
    void load()
    return () => {
      isOpen.current = false
    }
  }, [load])

  /** Reloads the list when the server has done it. */
  const change = async (call: Promise<unknown> | undefined) => {
    const isDone = await quietly(call?.then(() => true))
    if (isDone) await load()
    return isDone
  }
  const rename = () => {
    if (!renaming) return
    setRenaming(null)
    void change(connectors?.renameAccount?.(id, renaming.connectionId, renaming.text.trim() || null))
  }
  const remove = async (connectionId: string) => {
    if (await change(connectors?.deleteAccount?.(id, connectionId))) void refreshConnectorStatus()
  }
  const add = async () => {
    const label = newName?.trim()
    setNewName(null)
    setIsAdding(true)
    await connectConnector(id, label || undefined)
    // The browser does not tell when it is done, nor whether.
    for (let attempt = 0; attempt < ADD_ATTEMPTS && isOpen.current; attempt++) {
      await wait(ADD_PAUSE_MS)
      await load()
      void refreshConnectorStatus()
    }
    setIsAdding(false)
  }

  if (accounts === null) {
    return (
      <p className="icon-line late">
        <Spinner /> Loading accounts…
      </p>
    )
  }
  return (
    <div className="accounts">
      {accounts.map(({ connection_id: connectionId, label, is_default: isDefault, status }, index) => (
        <div key={connectionId}>
          {renaming?.connectionId === connectionId ? (
            <>
              <NameField
                value={renaming.text}
                label="Account name"
                placeholder="Account name"
                onChange={(text) => setRenaming({ connectionId, text })}
                onSave={rename}
                onCancel={() => setRenaming(null)}
              />
              <Button size="sm" onClick={rename}>
                Save
              </Button>
            </>
          ) : (
            <>
              <AppIcon id={id} name={name} size={14} />
              <span className="cut">{label || `Account ${index + 1}`}</span>
              {isDefault && (
                <span className="tag" style={connectorChipStyle(id)}>
                  Default
                </span>
              )}
              {status !== "ACTIVE" && <span className="tag">{status.toLowerCase()}</span>}
              <span className="grow" />
              {!isDefault && (
                <Button
                  variant="subtle"
                  size="sm"
                  onClick={() => void change(connectors?.setDefaultAccount?.(id, connectionId))}
                >
                  Make default
                </Button>
              )}
              <Button variant="subtle" size="sm" onClick={() => setRenaming({ connectionId, text: label ?? "" })}>
                Rename
              </Button>
              <IconButton title="Remove" danger onClick={() => void remove(connectionId)}>
                <Trash2 className="i i14" />
              </IconButton>
            </>
          )}
        </div>
      ))}
      {newName === null ? (
        <Button variant="subtle" size="sm" onClick={() => setNewName("")}>
          <Plus className="i i14" /> Add another account
        </Button>
      ) : (
        <div>
          <NameField
            value={newName}
            label="Name of the new account"
            placeholder="Name (e.g. Work, Personal) — optional"
            onChange={setNewName}
            onSave={() => void add()}
            onCancel={() => setNewName(null)}
          />
          <Button size="sm" onClick={() => void add()}>
            Connect
          </Button>
          <IconButton title="Close" onClick={() => setNewName(null)}>
            <X className="i i14" />
          </IconButton>
        </div>
      )}
      {isAdding && (
        <p className="icon-line" role="status">
          <Spinner /> Finish the sign-in in your browser — the new account will appear here.
        </p>
      )}
    </div>
  )
}
