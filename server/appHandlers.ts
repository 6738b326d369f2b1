import { nextRunAt, nextRunByTheClock } from "../common/cloudRoutine.ts"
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

const shownCharacters = 60_000

/** Lets documents with an app space work on their schedules: each time a model reads their records and writes new ones. */
export class AppHandlers {
  readonly #place: Place
  readonly #working = new Set<Promise<void>>()
  readonly #closing = new AbortController()

  constructor(place: Place) {
    this.#place = place
  }

  tick(): void {
    const { db } = this.#place
    const now = this.#place.now()
    for (const app of db.all<AppRow>("select * from apps where next_run_at is not null")) {
      const handler = parseJson(app.handler ?? "") as JsonRecord
      const due = nextRunByTheClock(handler, app.next_run_at!, now)
      const next_run_at = due > now ? due : nextRunAt(handler, true, now, due)
      if (next_run_at !== app.next_run_at) db.update("apps", app.id, { next_run_at })
      if (due > now) continue
      // Nobody waits for it, and the next time comes by itself.
      const work = this.#run(app, textOf(handler.instructions)).catch((error) => {
        if (!this.#closing.signal.aborted) logDefect(`The scheduled run of the app ${app.id}`, error)
      })
      this.#working.add(work)
      void work.then(() => this.#working.delete(work))
    }
  }

  async stop(): Promise<void> {
    this.#closing.abort()
    await Promise.all(this.#working)
  }

  async #run(app: AppRow, instructions: string): Promise<void> {
    const { db, now, models } = this.#place
    const records = db
      .all<{ collection: string; key: string; value: string }>(
        "select collection, key, value from app_records where app = ? order by change",
        app.id,
      )
      .map(({ collection, key, value }) => JSON.stringify({ collection, key, value: parseJson(value) }))
    const system = `You keep the records of a small application. Its collections: ${app.collections}. Answer with nothing but a JSON list of the records to write: [{"collection", "key", "value"}]. An empty list changes nothing.`
    const task = `${instructions}\n\nThe records now, one a line:\n${records.join("\n").slice(0, shownCharacters)}`
    const messages: ModelMessage[] = [
      { role: "system", content: system },
      { role: "user", content: task },
    ]
    const patient = { spend() {}, waits() {} }
    const text = await completeWhole(models, { model: SMALL_MODEL, messages }, this.#closing.signal, patient)
    if (this.#closing.signal.aborted) return
    const collections = listOf(parseJson(app.collections))
    const answer = parseJson(/\[[\s\S]*\]/.exec(text)?.[0] ?? "")
    if (!Array.isArray(answer)) throw new SyntaxError("The model has answered with no list of records.")
    const written = answer.filter(isRecord)
    db.transaction(() => {
      if (!db.one("select 1 from apps where id = ?", app.id)) return
      for (const { collection, key, value } of written) {
        if (!collections.includes(collection) || !textOf(key)) continue
        storeRecord(db, app.id, textOf(collection), textOf(key), value ?? null, now())
      }
    })
  }
}
