import { ChevronRight, Pencil, Trash2 } from "lucide-react"
import { useEffect, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { McpServerStatus } from "../../../common/records/credentials.ts"
import type { ToolSchema } from "../../../common/records/models.ts"
import { toolNamePrefix, toolTag } from "../../../common/tools/serverTools.ts"
import { cx, IconButton, Toggle } from "../../kit/index.ts"
import { Entry } from "../Entry.tsx"
import { McpErrorText } from "./McpErrorText.tsx"

interface McpServerRowProps {
  server: McpServerStatus
  /** Hosted by the application, which can switch and change it and knows its tools. */
  isOwn: boolean
  /** The tools of all servers; null while they are not loaded. */
  tools: readonly ToolSchema[] | null
  isBusy: boolean
  onShowTools: () => void
  onSwitch: (enabled: boolean) => void
  onEdit: () => void
  onRemove: () => void
}

export function McpServerRow({ server, isOwn, tools, isBusy, ...actions }: McpServerRowProps) {
  const { name, detail, enabled, connected, error } = server
  const { onShowTools, onSwitch, onEdit, onRemove } = actions
  const [isOpen, setIsOpen] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked for again whenever the list was dropped
  useEffect(() => {
    if (isOpen && tools === null) onShowTools()
  }, [isOpen, tools])

  return (
    <Entry
      off={!enabled}
      icon={<i className={cx("dot", { ok: connected, bad: error })} />}
      name={name}
      mark={<small className="inline">{state(server, isOwn)}</small>}
      detail={
        <code className="cut" title={detail}>
          {detail}
        </code>
      }
      actions={
        <>
          {isOwn && (
            <>
              <Toggle
                checked={enabled}
                disabled={isBusy}
                title={`Turn ${enabled ? "off" : "on"} ‘${name}’`}
                onChange={onSwitch}
              />
              <IconButton
                title={isOpen ? "Hide tools" : "Show tools"}
                aria-expanded={isOpen}
                onClick={() => setIsOpen(!isOpen)}
              >
                <ChevronRight className={cx("i fold-mark", { open: isOpen })} />
              </IconButton>
              <IconButton title="Edit" disabled={isBusy} onClick={onEdit}>
                <Pencil className="i" />
              </IconButton>
            </>
          )}
          <IconButton title="Remove" danger disabled={isBusy} onClick={onRemove}>
            <Trash2 className="i" />
          </IconButton>
        </>
      }
    >
      {error && (
        <p className="error">
          <McpErrorText message={error} />
        </p>
      )}
      {isOpen && <ToolList server={name} tools={tools} />}
    </Entry>
  )
}

function state({ enabled, connected, isConnecting, tools }: McpServerStatus, isOwn: boolean): string {
  if (!enabled) return "· Off"
  if (isConnecting) return "· Connecting…"
  if (!connected) return ""
  return isOwn ? `· ${countOf(tools, "tool")}` : "· Connected"
}

function ToolList({ server, tools }: { server: string; tools: readonly ToolSchema[] | null }) {
  if (tools === null) return <p className="faint late">Loading tools…</p>
  const own = tools.filter((tool) => tool.function?.description?.startsWith(toolTag(server)))
  if (own.length === 0) return <p className="faint">No tools reported.</p>
  return (
    <ul className="tools">
      {own.map(({ function: { name, description } }) => (
        <li key={name}>
          <code>{name.slice(toolNamePrefix(server).length)}</code>
          <small className="cut" title={blurb(description, server)}>
            {blurb(description, server)}
          </small>
        </li>
      ))}
    </ul>
  )
}

/** The first line, without the tag that tells models whose tool it is. */
const blurb = (description: string, server: string): string =>
  description.slice(toolTag(server).length).trimStart().split("\n")[0]!.trim()
