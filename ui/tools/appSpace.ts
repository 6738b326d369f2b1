import type { HostResult } from "../../common/records/account.ts"
import type { DocumentApp } from "../../common/records/apps.ts"
import { type ArgumentsOf, choice, flag, list, number, text } from "../../common/tools/schema.ts"
import { callServer, ServerCallError } from "../account/callServer.ts"
import { schemaTool, toolFamily } from "./schemaTool.ts"

/** What the tools need of the Library and its copies on the server. */
export interface AppSpaceContext {
  readonly library: readonly { readonly id: string; readonly title: string }[]
  /** The id of its cloud copy, read anew each time: an upload makes one. */
  cloudCopyOf(documentId: string): string | undefined
  upload(documentId: string): Promise<HostResult>
  reload(): Promise<unknown>
}

const DEFAULT_RECORDS = 100
const MAX_RECORDS = 500

const document = text("The Library document, by id or title.")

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
    const documentId = documentNamed(args.document, context)
    const app = await callServer("appProvision", {
      document_id: context.cloudCopyOf(documentId) ?? (await upload(documentId, context)),
      collections: args.collections ?? [],
      connectors: args.connectors ?? [],
    })
    const note =
      'Tell the user: open it in the Library, or close it there and open it again, and press "Interact" above it. Until then a press in it only asks what should change.'
    return { app_id: app.id, collections: app.collections, connectors: app.connectors, note }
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
  async run({ document, collection, key, limit = DEFAULT_RECORDS, offset = 0 }, context: AppSpaceContext) {
    const app = await appOf(document, context)
    if (!collection) return { collections: app.collections, connectors: app.connectors }
    if (key) return { record: await callServer("appGetRecord", app.id, collection, key) }
    const count = Math.min(MAX_RECORDS, Math.max(1, Math.round(limit)))
    return { ...(await callServer("appListData", app.id, collection, count, Math.max(0, Math.round(offset)))) }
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
    const app = await appOf(args.document, context)
    if (args.off) {
      await callServer("appClearHandler", app.id)
      return { scheduled: false }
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
    return { scheduled: true, note }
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

function documentNamed(wanted: string, { library }: AppSpaceContext): string {
  const name = wanted.trim().toLowerCase()
  const found =
    library.find(({ id }) => id.toLowerCase() === name) ?? library.find(({ title }) => title.toLowerCase() === name)
  if (!found) throw new Error(`No Library document matches "${wanted}".`)
  return found.id
}

async function upload(documentId: string, context: AppSpaceContext): Promise<string> {
  const uploaded = await context.upload(documentId)
  if (!uploaded.ok) throw new Error(uploaded.error)
  await context.reload()
  const copy = context.cloudCopyOf(documentId)
  if (!copy) throw new Error("The document was uploaded, but the server does not list it yet. Try again in a moment.")
  return copy
}

async function appOf(wanted: string, context: AppSpaceContext): Promise<DocumentApp> {
  const copy = context.cloudCopyOf(documentNamed(wanted, context))
  const app =
    copy &&
    (await callServer("appForDoc", copy).catch((error) => {
      if (error instanceof ServerCallError && error.status === 404) return null
      throw error
    }))
  if (!app) throw new Error("This document has no app space yet. Call set_up_app_space first.")
  return app
}
