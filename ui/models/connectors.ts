import { hexToRgba } from "../../common/hexToRgba.ts"
import type { McpServerInput } from "../../common/records/credentials.ts"
import { searchFor } from "../../common/searchFor.ts"
import { connectorCatalog } from "./connectorCatalog.ts"

/** An outside app whose tools a chat may use once the user has connected it. */
export type Connector = RemoteConnector | CliConnector | McpConnector

interface ConnectorFacts {
  readonly id: string
  readonly name: string
  readonly accent: string
  readonly blurb: string
  /** What the prompt says when the user mentions the app. */
  readonly mentionText: string
}

/** The account's server links the user's account there. */
interface RemoteConnector extends ConnectorFacts {
  readonly mode: "remote"
}

/** A command-line tool on this computer works with the app; the host knows it by the connector's id. */
export interface CliConnector extends ConnectorFacts {
  readonly mode: "cli"
  /** For a tool that the user sets up by hand. */
  readonly guide?: { readonly steps: readonly string[]; readonly address: string }
}

/** The app has a tool server of its own. */
export interface McpConnector extends ConnectorFacts {
  readonly mode: "mcp"
  readonly server: Pick<McpServerInput, "name" | "command" | "url">
  /** For a server that asks for one, in a variable of its environment. */
  readonly token?: { readonly variable: string; readonly address: string; readonly note: string }
}

const DEFAULT_CONNECTOR_ACCENT = "#8A8F98"

const gmail: Connector = {
  id: "gmail",
  name: "Gmail",
  accent: "#EA4335",
  mode: "remote",
  blurb:
    "Read, search, draft, and send email from your Gmail. Connect once with a Google sign-in — nothing to install.",
  mentionText:
    "Gmail — the user is giving you permission to work with their Gmail (read, search, draft, send) for this task. Use the Gmail tools named `app__gmail__*` that are in your tool list. If you don't see any `app__gmail__*` tools, the account isn't connected yet — tell the user to connect Gmail in Pelmora → Settings → Connections → Apps (a one-time Google sign-in)." +
    artifactSuggestionSentence("an inbox triage list you can filter, or a thread digest"),
}

export const remoteConnectors: readonly Connector[] = [
  gmail,
  ...connectorCatalog.map(
    ({ id, name, accent, cap, ui, connect }): Connector => ({
      id,
      name,
      accent,
      mode: "remote",
      blurb: `Work with your ${name}: ${cap}. ${connect ?? "Connect once with a sign-in — nothing to install."}`,
      mentionText: `${name} — the user is giving you permission to work with their ${name} (${cap}) for this task. Use the ${name} tools named \`app__${id}__*\` in your tool list. If you don't see any \`app__${id}__*\` tools, ${name} isn't connected yet — tell the user to connect it in Pelmora → Settings → Connections → Apps (a one-time sign-in).${ui ? artifactSuggestionSentence(ui) : ""}`,
    }),
  ),
]

export const remoteConnectorIds: readonly string[] = remoteConnectors.map((connector) => connector.id)

export const connectorsById: ReadonlyMap<string, Connector> = new Map(
  remoteConnectors.map((connector) => [connector.id, connector]),
)

export function filterConnectors(query: string, list = remoteConnectors): readonly Connector[] {
  if (!query.trim()) return list
  const isMeant = searchFor(query.trim())
  return list.filter(({ id, name, blurb }) => isMeant(name, id, blurb))
}

/** For an app that the catalogue does not know, its id as words. */
export function connectorName(id: string): string {
  return (
    connectorsById.get(id)?.name ??
    id
      .replace(/[_-]+/g, " ")
      .replace(/(^|\s)(\S)/g, (_match, space: string, letter: string) => space + letter.toUpperCase())
  )
}

export function connectorAccent(id: string): string {
  return connectorsById.get(id)?.accent ?? DEFAULT_CONNECTOR_ACCENT
}

export function connectorChipStyle(id: string): {
  readonly background: string
  readonly borderColor: string
  readonly color: string
} {
  const accent = connectorAccent(id)
  return { background: hexToRgba(accent, 0.14), borderColor: hexToRgba(accent, 0.45), color: accent }
}

/** Ends the text about an app whose results are better seen than read. */
function artifactSuggestionSentence(what: string): string {
  return ` If what comes back is something the user would rather look at than read — ${what} — rendering it as a live \`pmr-react\` artifact is usually the better answer than a long text dump; it renders in a narrow panel, so keep it single-column. Your judgement: for a quick lookup or a one-line answer, plain prose is still right.`
}
