import { useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { McpServerStatus } from "../../../common/records/credentials.ts"
import { hasAppBridge } from "../../bridge.ts"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { Button, Modal, Notice, Spinner, useEscape } from "../../kit/index.ts"
import type { McpConnector } from "../../models/connectors.ts"
import { useAppStore } from "../../state/store.ts"
import { type ChipTone, StatusChip } from "../assistants/StatusChip.tsx"
import { Entry } from "../Entry.tsx"

/** An app that has a tool server of its own. */
export function McpConnectorCard({ connector }: { connector: McpConnector }) {
  const { id, name, blurb, server, token } = connector
  const row = useAppStore((state) => state.pmrMcpServers.find((one) => one.name === server.name))
  const [isBusy, setIsBusy] = useState(false)
  const [isAsking, setIsAsking] = useState(false)
  const [error, setError] = useState("")
  const { connectPmrMcp, disconnectPmrMcp } = useAppStore.getState()
  const [chip, tone] = statusOf(row, isBusy)

  const connect = async (value?: string) => {
    setIsBusy(true)
    setError("")
    const connected = await connectPmrMcp({ ...server, ...(token && value && { env: { [token.variable]: value } }) })
    setIsBusy(false)
    setIsAsking(false)
    if (!connected.ok) setError(connected.error || "Could not connect.")
  }
  const shownError = error || row?.error
  return (
    <Entry
      icon={<AppIcon id={id} name={name} />}
      name={name}
      mark={
        <>
          <StatusChip tone={tone}>{chip}</StatusChip>
          <span className="tag" title="Connected over the Model Context Protocol — no CLI to install">
            MCP
          </span>
        </>
      }
      detail={row?.connected ? readyLine(row) : blurb}
      actions={
        !isBusy && (
          <Button
            variant="ghost"
            size="sm"
            disabled={!hasAppBridge()}
            title={hasAppBridge() ? undefined : "Available in the desktop app"}
            onClick={() => {
              if (row?.connected) void disconnectPmrMcp(server.name)
              else if (token) setIsAsking(true)
              else void connect()
            }}
          >
            {row?.connected ? "Disconnect" : "Connect"}
          </Button>
        )
      }
    >
      {isBusy && !token && (
        <p className="icon-line" role="status">
          <Spinner /> Opening your browser to sign in…
        </p>
      )}
      {shownError && <Notice kind="bad">{shownError}</Notice>}
      {token && (
        <Modal open={isAsking} onClose={() => setIsAsking(false)} label={`Connect ${name}`}>
          <TokenForm
            name={name}
            token={token}
            isBusy={isBusy}
            onSubmit={(value) => void connect(value)}
            onClose={() => setIsAsking(false)}
          />
        </Modal>
      )}
    </Entry>
  )
}

function statusOf(row: McpServerStatus | undefined, isBusy: boolean): readonly [string, ChipTone] {
  if (isBusy) return ["Connecting…", "info"]
  if (row?.connected) return ["Connected", "success"]
  return row?.error ? ["Needs attention", "warning"] : ["Not connected", "muted"]
}

const readyLine = ({ tools }: McpServerStatus) => `Ready · ${countOf(tools, "tool")} available to your chats.`

interface TokenFormProps {
  name: string
  token: NonNullable<McpConnector["token"]>
  isBusy: boolean
  onSubmit: (value: string) => void
  onClose: () => void
}

function TokenForm({ name, token, isBusy, onSubmit, onClose }: TokenFormProps) {
  const [value, setValue] = useState("")
  useEscape(true, onClose)
  return (
    <form
      className="dialog"
      onSubmit={(event) => {
        event.preventDefault()
        if (value.trim()) onSubmit(value.trim())
      }}
    >
      <h2>Connect {name}</h2>
      <p>{token.note}</p>
      <label className="field">
        <input
          type="password"
          aria-label="Access token"
          placeholder="Access token"
          value={value}
          onChange={(event) => setValue(event.currentTarget.value)}
        />
      </label>
      <footer>
        <Button variant="subtle" onClick={() => useAppStore.getState().openSetupUrl(token.address)}>
          Where do I get this?
        </Button>
        <Button type="submit" disabled={isBusy || !value.trim()}>
          {isBusy ? "Connecting…" : "Connect"}
        </Button>
      </footer>
    </form>
  )
}
