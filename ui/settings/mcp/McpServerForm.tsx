import { Check, Plus, X } from "lucide-react"
import { useState } from "react"
import { formatCommandLine } from "../../../common/commandLine.ts"
import type { McpServerInput, McpServerStatus } from "../../../common/records/credentials.ts"
import { FormCard } from "../../kit/FormCard.tsx"
import { Button, cx, IconButton, Notice, SegmentedControl, Spinner, TextBox } from "../../kit/index.ts"
import { useHasKeyStore } from "../keyStore.tsx"
import {
  formatEnvLines,
  formatHeaderLines,
  parseEnvLines,
  parseHeaderLines,
  parseToolAllowList,
} from "./serverTexts.ts"

interface McpServerFormProps {
  /** Null for a new server. Stored values arrive as a mask, which keeps them when it is sent back. */
  edited: McpServerStatus | null
  /** Of all servers. */
  names: readonly string[]
  /** Hosted by the application, which also takes secrets and a choice of tools. */
  isOwn: boolean
  isBusy: boolean
  onSave: (server: McpServerInput) => void
  onClose: () => void
}

const transports = [
  { value: "stdio", label: "Command (stdio)" },
  { value: "http", label: "URL (http)" },
] as const

export function McpServerForm({ edited, names, isOwn, isBusy, onSave, onClose }: McpServerFormProps) {
  const [name, setName] = useState(edited?.name ?? "")
  const [transport, setTransport] = useState<"stdio" | "http">(edited?.url ? "http" : "stdio")
  const [address, setAddress] = useState(edited?.url ?? formatCommandLine(edited?.command, edited?.args))
  const [env, setEnv] = useState(formatEnvLines(edited?.env))
  const [headers, setHeaders] = useState(formatHeaderLines(edited?.headers))
  const [allowed, setAllowed] = useState(edited?.toolAllow?.join(", ") ?? "")
  const [isBadAddress, setIsBadAddress] = useState(false)
  const hasKeyStore = useHasKeyStore()
  const isHttp = transport === "http"
  const isFilled = name.trim() !== "" && address.trim() !== ""
  const replaces = name.trim() !== edited?.name && names.includes(name.trim())

  const save = () => {
    if (!isFilled || isBusy) return
    const place = address.trim()
    if (isHttp && !isWebAddress(place)) {
      setIsBadAddress(true)
      return
    }
    const values = isHttp ? parseHeaderLines(headers) : parseEnvLines(env)
    const toolAllow = parseToolAllowList(allowed)
    onSave({
      name: name.trim(),
      ...(isHttp ? { url: place } : { command: place }),
      ...(values && (isHttp ? { headers: values } : { env: values })),
      ...(toolAllow ? { toolAllow } : {}),
      ...(edited ? { replaces: edited.name } : {}),
    })
  }

  return (
    <FormCard onSubmit={save}>
      <h3>
        <span className="cut" title={edited?.name}>
          {edited ? `Edit ‘${edited.name}’` : "Add an MCP server"}
        </span>
        <IconButton title="Close" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </h3>
      <label className="field">
        <input
          // biome-ignore lint/a11y/noAutofocus: the button that opened the form is gone
          autoFocus
          aria-label="Name"
          placeholder="Name (e.g. github)"
          spellCheck={false}
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
      </label>
      {replaces && <Notice kind="warn">This will replace the existing ‘{name.trim()}’ server.</Notice>}
      <div>
        <SegmentedControl label="How it is reached" value={transport} options={transports} onChange={setTransport} />
      </div>
      <label className={cx("field mono", { bad: isHttp && isBadAddress })}>
        <input
          aria-label={isHttp ? "URL" : "Command"}
          placeholder={isHttp ? "https://example.com/mcp" : "npx -y @example/mcp-server"}
          spellCheck={false}
          value={address}
          onChange={(event) => {
            setAddress(event.currentTarget.value)
            setIsBadAddress(false)
          }}
        />
      </label>
      {isHttp && isBadAddress && <small className="error">Enter a full http:// or https:// URL.</small>}
      {isOwn && (
        <>
          {isHttp ? (
            <label className="field area mono">
              <TextBox
                rows={2}
                aria-label="Headers"
                placeholder={"Headers — optional, one Header: value per line\nAuthorization: Bearer …"}
                spellCheck={false}
                value={headers}
                onChange={(event) => setHeaders(event.currentTarget.value)}
              />
            </label>
          ) : (
            <label className="field area mono">
              <TextBox
                rows={2}
                aria-label="Environment variables"
                placeholder={"Environment variables — optional, one KEY=VALUE per line\nSF_MCP_API_KEY=…"}
                spellCheck={false}
                value={env}
                onChange={(event) => setEnv(event.currentTarget.value)}
              />
            </label>
          )}
          {!hasKeyStore && (isHttp ? headers : env).trim() && (
            <Notice kind="warn">
              This machine has no OS key store available, so these values are not saved: they last only until Pelmora
              closes.
            </Notice>
          )}
          <label className="field">
            <input
              aria-label="Limit to tools"
              placeholder="Limit to tools — optional, comma-separated names"
              spellCheck={false}
              value={allowed}
              onChange={(event) => setAllowed(event.currentTarget.value)}
            />
          </label>
          <p>
            {isHttp
              ? "Headers authenticate token-protected endpoints."
              : "Env vars pass secrets to the server process."}{" "}
            Leave blank if not needed.
          </p>
        </>
      )}
      <div className="buttons form-end">
        <Button variant="subtle" onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" disabled={isBusy || !isFilled}>
          {isBusy ? <Spinner /> : edited ? <Check className="i" /> : <Plus className="i" />}
          {isBusy ? "Connecting…" : edited ? "Save changes" : replaces ? "Replace" : "Add server"}
        </Button>
      </div>
    </FormCard>
  )
}

function isWebAddress(text: string): boolean {
  return URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)
}
