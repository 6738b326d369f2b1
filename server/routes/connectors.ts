import type { ToolSchema } from "../../common/records/models.ts"
import { newId } from "../database.ts"
import { optionalText, text } from "../fields.ts"
import { type Call, page, type Reply, type Route } from "../http.ts"
import { refuse } from "../refusals.ts"

/**
 * Connecting an app needs a registration with its maker, which a server on a user's own computer does not have. So there
 * are no apps here, apart from those that a test brings along.
 */
export interface TestApp {
  readonly id: string
  readonly tools: readonly { readonly schema: ToolSchema; readonly result: unknown }[]
  readonly triggers: readonly { readonly slug: string; readonly name: string; readonly description: string }[]
}

export const tables = [
  `create table if not exists linked_accounts (
    id text primary key,
    account text not null references accounts on delete cascade,
    app text not null,
    label text,
    is_default integer not null
  );
  create index if not exists linked_accounts_by_account on linked_accounts (account, app)`,
]

export const routes: readonly Route[] = [
  ["GET", "/v1/connectors", (call) => ({ connectors: call.services.testApps.map(({ id }) => status(call, id)) })],
  ["GET", "/v1/connectors/:app/status", (call) => status(call, call.params.app!)],
  ["POST", "/v1/connectors/:app/connect", connect],
  ["GET", "/v1/connectors/:app/accounts", listAccounts],
  ["POST", "/v1/connectors/:app/accounts/:link/default", setDefault],
  ["PATCH", "/v1/connectors/:app/accounts/:link", rename],
  ["DELETE", "/v1/connectors/:app/accounts/:link", unlink],
  ["GET", "/v1/connectors/tools", listTools],
  ["GET", "/v1/connectors/:app/triggers", listTriggers],
  ["POST", "/v1/connectors/execute", execute],
  ["GET", "/connect/:voucher", link, "open"],
]

const unavailable = "Connected apps need an online account server. This one runs on your own computer."

interface LinkRow {
  readonly id: string
  readonly label: string | null
  readonly is_default: number
}

const toAccount = ({ id, label, is_default }: LinkRow) => ({
  connection_id: id,
  label,
  is_default: is_default === 1,
  status: "ACTIVE",
})

const linksTo = ({ db, account }: Call, app: string): LinkRow[] =>
  db.all<LinkRow>("select * from linked_accounts where account = ? and app = ? order by rowid", account.id, app)

const status = (call: Call, app: string): unknown => ({ id: app, connected: linksTo(call, app).length > 0 })

function connect({ services, account, body, params }: Call): unknown {
  if (!services.testApps.some(({ id }) => id === params.app)) refuse(501, unavailable)
  const link = { account: account.id, app: params.app!, label: optionalText(body, "label") }
  return { redirect_url: `${services.base}/connect/${services.appLinks.issue(link)}` }
}

function link({ db, services, params }: Call): Reply {
  const link = services.appLinks.get(params.voucher!) ?? refuse(404, "This page is no longer valid.")
  services.appLinks.drop(params.voucher!)
  const { account, app } = link
  const isFirst = !db.one("select 1 from linked_accounts where account = ? and app = ?", account, app)
  db.insert("linked_accounts", { id: newId(), ...link, is_default: Number(isFirst) })
  return page("Connected", "You can close this page and return to Pelmora.")
}

function listAccounts(call: Call): unknown {
  return { accounts: linksTo(call, call.params.app!).map(toAccount) }
}

const openLink = (call: Call): LinkRow =>
  linksTo(call, call.params.app!).find(({ id }) => id === call.params.link) ??
  refuse(404, "This account is not linked.")

function setDefault(call: Call): unknown {
  const { id } = openLink(call)
  for (const other of linksTo(call, call.params.app!)) {
    call.db.update("linked_accounts", other.id, { is_default: Number(other.id === id) })
  }
  return toAccount(openLink(call))
}

function rename(call: Call): unknown {
  call.db.update("linked_accounts", openLink(call).id, { label: optionalText(call.body, "label") })
  return toAccount(openLink(call))
}

function unlink(call: Call): void {
  const { id, is_default } = openLink(call)
  call.db.run("delete from linked_accounts where id = ?", id)
  const [next] = linksTo(call, call.params.app!)
  if (is_default && next) call.db.update("linked_accounts", next.id, { is_default: 1 })
}

function listTools(call: Call): unknown {
  const wanted = (call.query.get("ids") ?? "").split(",")
  const apps = call.services.testApps.filter(({ id }) => wanted.includes(id) && linksTo(call, id).length > 0)
  return { tools: apps.flatMap(({ tools }) => tools.map(({ schema }) => schema)) }
}

function listTriggers({ services, params }: Call): unknown {
  return { triggers: services.testApps.find(({ id }) => id === params.app)?.triggers ?? [] }
}

function execute(call: Call): unknown {
  return executeTool(call, text(call.body, "tool"))
}

/** A refusal is an answer here: the agent reads it as the tool's result. */
export function executeTool(call: Call, name: string): unknown {
  const fail = (error: string) => ({ ok: false, data: null, error })
  const { testApps } = call.services
  if (testApps.length === 0) return fail(unavailable)
  const app = testApps.find(({ tools }) => tools.some(({ schema }) => schema.function.name === name))
  if (!app) return fail(`There is no tool called “${name}”.`)
  if (linksTo(call, app.id).length === 0) return fail(`“${app.id}” is not connected.`)
  return { ok: true, data: app.tools.find(({ schema }) => schema.function.name === name)!.result, error: null }
}
