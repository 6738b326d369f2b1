import type { JsonRecord } from "../../common/json.ts"
import type { HostResult } from "../../common/records/account.ts"
import type { CloudDocument } from "../../common/records/cloudDocuments.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { readArguments } from "../../common/tools/arguments.ts"
import { toolFailure } from "../../common/tools/result.ts"
import { type ArgumentsOf, choice, flag, list, number, text, toolSchema } from "../../common/tools/schema.ts"
import { callServer, ServerCallError } from "../account/callServer.ts"

/** What the tools need of the Library and its copies on the server. */
export interface AppSpaceContext {
  readonly library: readonly { readonly id: string; readonly title: string }[]
  /** Read anew each time, because an upload adds to them. */
  cloudDocs(): readonly CloudDocument[]
  upload(documentId: string): Promise<HostResult>
  reload(): Promise<unknown>
}

const DEFAULT_RECORDS = 100
const MAX_RECORDS = 500

const document = text("The Library document, by id or title.")
const setUpParameters = {
  "document*": document,
  collections: list(text(), "Names of the record collections that the document uses."),
  connectors: list(text(), "Ids of the connected apps that it acts in."),
}
const readParameters = {
  "document*": document,
  collection: text("Left out: what the document has declared."),
  key: text("One record alone."),
  limit: number(`How many records. Default ${DEFAULT_RECORDS}, at most ${MAX_RECORDS}.`),
  offset: number("How many records to skip."),
}
const scheduleParameters = {
  "document*": document,
  instructions: text("What the document's server side does each time, self-contained."),
  schedule_type: choice(["interval", "daily", "weekly"]),
  interval_minutes: number("For an interval."),
  at_hour: number("For daily and weekly, in the user's time zone."),
  at_minute: number(),
  weekdays: list(number(), "For weekly: 0 is Monday, 6 is Sunday."),
  off: flag("Stop the schedule instead."),
}

const setUpSchema = toolSchema(
  "set_up_app_space",
  "Give a saved HTML document a server side, so that it can remember records, ask a model and act in connected apps. Declare exactly the collections and connectors it uses. Read the concept file tools/working-app.md first.",
  setUpParameters,
)
const readSchema = toolSchema("read_app_data", "Read the records a document's users have saved.", readParameters)
const scheduleSchema = toolSchema(
  "schedule_app",
  "Let a document's server side work on a schedule, or stop it. Only when the user asked for it.",
  scheduleParameters,
)
export const appSpaceToolSchemas = [setUpSchema, readSchema, scheduleSchema]

export async function runAppSpaceTool(name: string, args: JsonRecord, context: AppSpaceContext): Promise<ToolResult> {
  const schema = appSpaceToolSchemas.find((one) => one.function.name === name)
  if (!schema) return toolFailure(`Unknown app space tool "${name}".`)
  try {
    // Read by the very schema that each function names.
    const read = readArguments(schema, args) as never
    const answer = await (schema === setUpSchema
      ? setUp(read, context)
      : schema === readSchema
        ? readData(read, context)
        : schedule(read, context))
    return { ok: true, result: JSON.stringify(answer) }
  } catch (error) {
    return toolFailure(error instanceof Error ? error.message : String(error))
  }
}

/** The server side of one document. */
interface App {
  readonly id: string
  readonly collections: readonly string[]
  readonly connectors: readonly string[]
}

async function setUp(args: ArgumentsOf<typeof setUpParameters>, context: AppSpaceContext) {
  const documentId = documentNamed(args.document, context)
  const app = await callServer<App>("appProvision", {
    document_id: cloudCopyOf(documentId, context) ?? (await upload(documentId, context)),
    collections: args.collections ?? [],
    connectors: args.connectors ?? [],
  })
  const note = "If the document is open, the user has to close it and open it again before it can use its server side."
  return { ok: true, app_id: app.id, collections: app.collections, connectors: app.connectors, note }
}

async function readData(args: ArgumentsOf<typeof readParameters>, context: AppSpaceContext) {
  const app = await appOf(args.document, context)
  const { collection, key, limit = DEFAULT_RECORDS, offset = 0 } = args
  if (!collection) return { ok: true, collections: app.collections, connectors: app.connectors }
  if (key) return { ok: true, record: await callServer("appGetRecord", app.id, collection, key) }
  const count = Math.min(MAX_RECORDS, Math.max(1, Math.round(limit)))
  const page = await callServer<object>("appListData", app.id, collection, count, Math.max(0, Math.round(offset)))
  return { ok: true, ...page }
}

async function schedule(args: ArgumentsOf<typeof scheduleParameters>, context: AppSpaceContext) {
  const app = await appOf(args.document, context)
  if (args.off) {
    await callServer("appClearHandler", app.id)
    return { ok: true, scheduled: false }
  }
  const { instructions, schedule_type } = args
  if (!instructions || !schedule_type)
    throw new Error("schedule_app needs `instructions` and a `schedule_type`, or `off` to stop the schedule.")
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
  await callServer("appSetHandler", app.id, {
    instructions,
    enabled: true,
    timezone: timeZone,
    schedule_type,
    ...timesOf(args),
  })
  return { ok: true, scheduled: true }
}

/** Only the fields that the kind of schedule has. */
function timesOf(args: ArgumentsOf<typeof scheduleParameters>) {
  if (args.schedule_type === "interval") {
    if (!args.interval_minutes) throw new Error("schedule_app needs `interval_minutes` for an interval.")
    return { interval_minutes: args.interval_minutes }
  }
  if (args.at_hour === undefined) throw new Error("schedule_app needs `at_hour`.")
  const time = { at_hour: args.at_hour, at_minute: args.at_minute ?? 0 }
  if (args.schedule_type === "daily") return time
  return { ...time, weekdays: args.weekdays?.length ? args.weekdays : [0] }
}

function documentNamed(wanted: string, { library }: AppSpaceContext): string {
  const name = wanted.trim().toLowerCase()
  const found =
    library.find(({ id }) => id.toLowerCase() === name) ?? library.find(({ title }) => title.toLowerCase() === name)
  if (!found) throw new Error(`No Library document matches "${wanted}".`)
  return found.id
}

const cloudCopyOf = (documentId: string, context: AppSpaceContext): string | undefined =>
  context.cloudDocs().find(({ kind, local_id }) => kind === "library" && local_id === documentId)?.id

async function upload(documentId: string, context: AppSpaceContext): Promise<string> {
  const uploaded = await context.upload(documentId)
  if (!uploaded.ok) throw new Error(uploaded.error)
  await context.reload()
  const copy = cloudCopyOf(documentId, context)
  if (!copy) throw new Error("The document was uploaded, but the server does not list it yet. Try again in a moment.")
  return copy
}

async function appOf(wanted: string, context: AppSpaceContext): Promise<App> {
  const copy = cloudCopyOf(documentNamed(wanted, context), context)
  const app =
    copy &&
    (await callServer<App | null>("appForDoc", copy).catch((error) => {
      if (error instanceof ServerCallError && error.status === 404) return null
      throw error
    }))
  if (!app) throw new Error("This document has no app space yet. Call set_up_app_space first.")
  return app
}
