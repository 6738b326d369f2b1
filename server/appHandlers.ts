import { nextRunAt, nextRunByTheClock, timeZoneOf } from "../common/cloudRoutine.ts"
import { timeForModel } from "../common/dateForModel.ts"
import { isRecord, type JsonRecord, listOf, parseJson, textOf } from "../common/json.ts"
import type { ModelMessage } from "../common/records/models.ts"
import { completeWhole } from "./completion.ts"
import type { Database } from "./database.ts"
import { logDefect } from "./defects.ts"
import { type Models, SMALL_MODEL } from "./models.ts"
import { type AppRow, storeRecord } from "./routes/apps.ts"

interface Place {
  readonly db: Database
  readonly now: () => number
  readonly models: Models
}

interface StoredRecord {
  readonly collection: string
  readonly key: string
  /** As JSON. */
  readonly value: string
}

const shownCharacters = 150_000
const mostAnswers = 3

/** Lets documents with an app space work on their schedules: each time a model reads their records and writes new ones. */
export class AppHandlers {
  readonly #place: Place
  /** By app. */
  readonly #working = new Map<string, Promise<void>>()
  readonly #closing = new AbortController()

  constructor(place: Place) {
    this.#place = place
  }

  tick(): void {
    const { db } = this.#place
    const now = this.#place.now()
    for (const app of db.all<AppRow>("select * from apps where next_run_at is not null")) {
      // What falls due meanwhile is made up for afterwards.
      if (this.#working.has(app.id)) continue
      const handler = parseJson(app.handler ?? "") as JsonRecord
      const due = nextRunByTheClock(handler, app.next_run_at!, now)
      const next_run_at = due > now ? due : nextRunAt(handler, true, now, due)
      if (next_run_at !== app.next_run_at) db.update("apps", app.id, { next_run_at })
      if (due > now) continue
      // Nobody waits for it, and the next time comes by itself.
      const work = this.#run(app, handler).catch((error) => {
        if (!this.#closing.signal.aborted) logDefect(`The scheduled run of the app ${app.id}`, error)
      })
      this.#working.set(app.id, work)
      void work.then(() => this.#working.delete(app.id))
    }
  }

  async stop(): Promise<void> {
    this.#closing.abort()
    await Promise.all(this.#working.values())
  }

  async #run(app: AppRow, handler: JsonRecord): Promise<void> {
    for (let answers = 1; answers <= mostAnswers; answers++) {
      const all = this.#records(app)
      const seen = readable(all)
      const answer = await this.#ask(app, handler, [...seen.values()], all.size - seen.size)
      const written = answer.filter((record) => seen.has(nameOf(record)) || !all.has(nameOf(record)))
      if (this.#closing.signal.aborted || this.#store(app, seen, written, answers === mostAnswers)) return
    }
  }

  #records({ id }: AppRow): Map<string, StoredRecord> {
    const sql = "select collection, key, value from app_records where app = ? order by change"
    return new Map(this.#place.db.all<StoredRecord>(sql, id).map((record) => [nameOf(record), record]))
  }

  async #ask(app: AppRow, handler: JsonRecord, seen: readonly StoredRecord[], leftOut: number): Promise<JsonRecord[]> {
    const records = seen.map((record) => JSON.stringify({ ...record, value: parseJson(record.value) }))
    const time = timeForModel(new Date(this.#place.now()), timeZoneOf(handler))
    const system = `You keep the records of a small application. ${time} Its collections: ${app.collections}. Answer with nothing but a JSON list of the records to write: [{"collection", "key", "value"}]. An empty list changes nothing.`
    const task = `${textOf(handler.instructions)}\n\nThe records now, one a line${leftOut ? ` (${leftOut} others do not fit here)` : ""}:\n${records.join("\n")}`
    const messages: ModelMessage[] = [
      { role: "system", content: system },
      { role: "user", content: task },
    ]
    const patient = { spend() {}, waits() {} }
    const question = { model: SMALL_MODEL, messages }
    const text = await completeWhole(this.#place.models, question, this.#closing.signal, patient)
    const answer = parseJson(/\[[\s\S]*\]/.exec(text)?.[0] ?? "")
    if (!Array.isArray(answer)) throw new SyntaxError("The model has answered with no list of records.")
    const collections = listOf(parseJson(app.collections))
    return answer.filter(isRecord).filter(({ collection, key }) => collections.includes(collection) && textOf(key))
  }

  /**
   * People go on working in the document while the model answers, and what they wrote stays. Answers false, with nothing
   * stored, when the model has to look again; its last answer loses the records that have changed.
   */
  #store(app: AppRow, seen: Map<string, StoredRecord>, written: readonly JsonRecord[], isLast: boolean): boolean {
    const { db, now } = this.#place
    return db.transaction(() => {
      // The owner has taken the task back.
      if (!db.one("select 1 from apps where id = ? and handler = ?", app.id, app.handler)) return true
      const current = this.#records(app)
      const fresh = written.filter((record) => {
        const name = nameOf(record)
        return current.get(name)?.value === seen.get(name)?.value
      })
      if (fresh.length < written.length && !isLast) return false
      for (const { collection, key, value } of fresh) {
        storeRecord(db, app.id, textOf(collection), textOf(key), value ?? null, now())
      }
      return true
    })
  }
}

/** The newest that a model can read at once, each whole: what it has not read it must not write over. */
function readable(records: ReadonlyMap<string, StoredRecord>): Map<string, StoredRecord> {
  let left = shownCharacters
  const fitting = [...records].reverse().filter(([name, { value }]) => {
    const length = name.length + value.length
    if (length > left) return false
    left -= length
    return true
  })
  return new Map(fitting.reverse())
}

const nameOf = ({ collection, key }: JsonRecord | StoredRecord) => JSON.stringify([collection, key])
