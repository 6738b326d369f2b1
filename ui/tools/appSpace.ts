import type { HostResult } from "../../common/records/account.ts"
import { type ArgumentsOf, choice, flag, list, number, text } from "../../common/tools/schema.ts"
import { allAppRecords } from "../account/allAppRecords.ts"
import { callServer, isGone } from "../account/callServer.ts"
import { quietly } from "../state/quietly.ts"
import { schemaTool, toolFamily } from "./schemaTool.ts"

/** What the tools need of the Library and its copies on the server. */
export interface AppSpaceContext {
  /** The newest first. */
  readonly library: readonly { readonly id: string; readonly title: string }[]
  /** The cloud document that it is one with, read anew each time: an upload makes one. It may be gone by now. */
  cloudCopyOf(documentId: string): string | undefined
  upload(documentId: string): Promise<HostResult>
  reload(): Promise<unknown>
  /** A script asks. */
  readonly forScript?: boolean | undefined
}

const DEFAULT_RECORDS = 100
const MAX_RECORDS = 500

const document = text("The document of the Library or the cloud, by id or title.")

const setUp = schemaTool({
  name: "set_up_app_space",
  description:
    "Give a saved HTML document a server side, so that it can remember records, ask a model and act in connected apps. Declare exactly the collections and connectors it uses. Read the concept file tools/working-app.md first.",
  parameters: {
    "document*": document,
    collections: list(text(), "Names of the record collections that the document uses."),
    connectors: list(text(), "Ids of the connected apps that it acts in."),
  },
  async run(args, context: AppSpaceContext) {
    const { collections = [], connectors = [] } = args
    const provision = (document_id: string) => callServer("appProvision", { document_id, collections, connectors })
    const { id, cloudId, others } = await documentNamed(args.document, context)
    const known = cloudId && (await provision(cloudId).catch(nullWhenGone))
    const app = known || (await provision(await upload(id, context)))
    const note =
      'Tell the user: open it in the Library, or close it there and open it again, and press "Interact" above it. Until then a press in it only asks what should change.'
    return { app_id: app.id, collections: app.collections, connectors: app.connectors, note, ...others }
  },
})

const readData = schemaTool({
  name: "read_app_data",
  description: "Read the records a document's users have saved.",
  parameters: {
    "document*": document,
    collection: text("Left out: what the document has declared."),
    key: text("One record alone."),
    limit: number(`How many records. Default ${DEFAULT_RECORDS}, at most ${MAX_RECORDS}.`),
    offset: number("How many records to skip."),
  },
  async run({ document, collection, key, limit, offset }, context: AppSpaceContext) {
    const { app, others } = await appOf(document, context)
    if (!collection) return { collections: app.collections, connectors: app.connectors, ...others }
    if (key) return { record: await callServer("appGetRecord", app.id, collection, key), ...others }
    if (context.forScript && limit === undefined && offset === undefined)
      return { ...(await allAppRecords(app.id, collection)), ...others }
    const count = Math.min(MAX_RECORDS, Math.max(1, Math.round(limit ?? DEFAULT_RECORDS)))
    const records = await callServer("appListData", app.id, collection, count, Math.max(0, Math.round(offset ?? 0)))
    return { ...records, ...others }
  },
})

const scheduleParameters = {
  "document*": document,
  instructions: text("Which records to write each time, self-contained."),
  schedule_type: choice(["interval", "daily", "weekly"]),
  interval_minutes: number("For an interval."),
  at_hour: number("For daily and weekly, in the user's time zone."),
  at_minute: number(),
  weekdays: list(number(), "For weekly: 0 is Monday, 6 is Sunday."),
  off: flag("Stop the schedule instead."),
}

const schedule = schemaTool({
  name: "schedule_app",
  description:
    "Let a document's server side work on a schedule, or stop it. A run is one paid model request, without a spending cap, that reads the document's records and writes records: it cannot send anything, act in an app or reach the web. Only when the user asked for it.",
  parameters: scheduleParameters,
  async run(args, context: AppSpaceContext) {
    const { app, others } = await appOf(args.document, context)
    if (args.off) {
      await callServer("appClearHandler", app.id)
      return { scheduled: false, ...others }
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
    const note =
      "A run only writes records. No screen shows the schedule: tell the user that it goes on until they ask you to stop it or delete the document."
    return { scheduled: true, note, ...others }
  },
})

export const appSpaceTools = toolFamily([setUp, readData, schedule])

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

interface NamedDocument {
  readonly id: string
  readonly cloudId: string | undefined
  /** For the answer: which other documents could have been meant. */
  readonly others: { readonly same_title?: string }
}

async function documentNamed(wanted: string, { library, cloudCopyOf }: AppSpaceContext): Promise<NamedDocument> {
  const [local, ...alike] = called(wanted, library)
  if (local) return { id: local.id, cloudId: cloudCopyOf(local.id), others: othersOf(local, alike) }
  // What others share lies here only once it was opened.
  const [cloud, ...alikeThere] = await calledInCloud(wanted)
  if (!cloud) throw new Error(`No Library document matches "${wanted}".`)
  return { id: cloud.id, cloudId: cloud.id, others: othersOf(cloud, alikeThere) }
}

const calledInCloud = async (wanted: string) =>
  called(wanted, (await quietly(callServer("listAutomationDocs")))?.documents ?? [])

/** The one with the id, or all with the title. */
function called<Item extends { readonly id: string; readonly title: string }>(wanted: string, items: readonly Item[]) {
  const name = wanted.trim().toLowerCase()
  const known = items.filter(({ id }) => id.toLowerCase() === name)
  return known.length > 0 ? known : items.filter(({ title }) => title.toLowerCase() === name)
}

function othersOf({ id }: { readonly id: string }, alike: readonly { readonly id: string }[]): NamedDocument["others"] {
  if (alike.length === 0) return {}
  const ids = alike.map((other) => other.id).join(", ")
  return { same_title: `This is the newest document of that title, ${id}. There is also ${ids}.` }
}

async function upload(documentId: string, context: AppSpaceContext): Promise<string> {
  const uploaded = await context.upload(documentId)
  if (!uploaded.ok) throw new Error(uploaded.error)
  await context.reload()
  const copy = context.cloudCopyOf(documentId)
  if (!copy) throw new Error("The document was uploaded, but the server does not list it yet. Try again in a moment.")
  return copy
}

async function appOf(wanted: string, context: AppSpaceContext) {
  const { cloudId, others } = await documentNamed(wanted, context)
  const app = cloudId && (await callServer("appForDoc", cloudId).catch(nullWhenGone))
  if (app) return { app, others }
  const { same_title = "" } = others
  const here = called(wanted, context.library).map(({ id }) => context.cloudCopyOf(id))
  const [unopened] = (await calledInCloud(wanted)).filter(({ id }) => id !== cloudId && !here.includes(id))
  const shared = unopened ? `In the cloud there is another one of that title, ${unopened.id}.` : ""
  const reason = "This document has no app space yet. Call set_up_app_space first."
  throw new Error([reason, same_title, shared].filter(Boolean).join(" "))
}

function nullWhenGone(error: unknown): null {
  if (isGone(error)) return null
  throw error
}
