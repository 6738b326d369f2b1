import { mkdirSync } from "node:fs"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import type { ModelKey } from "../common/records/localServer.ts"
import { AppHandlers } from "./appHandlers.ts"
import { openDatabase } from "./database.ts"
import { logDefect } from "./defects.ts"
import { createHttpServer } from "./http.ts"
import { Models } from "./models.ts"
import { OpenApplications } from "./openApplications.ts"
import { Presence } from "./presence.ts"
import type { TestApp } from "./routes/connectors.ts"
import { areas } from "./routes/index.ts"
import { Runner } from "./runner.ts"
import type { ModelRequest, ScriptTurn } from "./scriptedModel.ts"
import { loadServerFile, saveServerFile } from "./serverFile.ts"
import type { Services } from "./services.ts"
import { Vouchers } from "./vouchers.ts"

const clockMs = 15_000

export interface ServerOptions {
  readonly folder: string
  /** 0: any free port. */
  readonly port: number
  readonly version?: string
  readonly now?: () => number
  readonly modelKeys?: readonly ModelKey[]
  /** Answers in the model's place. */
  readonly script?: readonly ScriptTurn[] | null
  readonly signInAs?: string
  readonly testApps?: readonly TestApp[]
  /** Ends by itself when no application uses it any more. */
  readonly endsUnused?: boolean
  /** Only programs that can read `server.json` may sign up, sign in or take a guest pass. */
  readonly isPrivate?: boolean
}

export interface RunningServer {
  readonly base: string
  /** What the scripted model was sent. */
  readonly modelRequests: readonly ModelRequest[]
  close(): Promise<void>
}

export async function startServer(options: ServerOptions): Promise<RunningServer> {
  const now = options.now ?? Date.now
  mkdirSync(options.folder, { recursive: true, mode: 0o700 })
  const db = openDatabase(
    join(options.folder, "server.db"),
    areas.flatMap((area) => area.tables ?? []),
    now(),
  )
  // Applications compare the key as soon as somebody listens, so the file comes first.
  const { key } = loadServerFile(options.folder)
  const models = new Models(options.script ?? null, options.modelKeys ?? [])
  const applications = options.endsUnused
    ? new OpenApplications({ used: begin, left: rest, unused: () => void close() })
    : null
  const presence = new Presence(now)
  const runner = new Runner({ db, now, models, presence })
  const handlers = new AppHandlers({ db, now, models })
  let base = ""
  const services: Services = {
    db,
    now,
    key,
    isPrivate: options.isPrivate ?? false,
    models,
    applications,
    version: options.version ?? "",
    presence,
    runner,
    challenges: new Vouchers(now),
    signInCodes: new Vouchers(now),
    appLinks: new Vouchers(now),
    testApps: options.testApps ?? [],
    signInAs: options.signInAs ?? null,
    get base() {
      return base
    },
    stop: () => void close(),
  }
  const http = createHttpServer(
    services,
    areas.flatMap((area) => area.routes),
  )
  const tick = () => {
    try {
      runner.wake()
      handlers.tick()
    } catch (error) {
      logDefect("The clock", error)
    }
  }
  let clock: NodeJS.Timeout | undefined
  // What works by itself needs the models that an application hands over, so it waits for one.
  function begin(): void {
    runner.begin()
    clock = setInterval(tick, clockMs)
    tick()
  }
  function rest(): void {
    clearInterval(clock)
    void runner.rest()
  }
  // The next start makes a new file of what can be read.
  db.onDamage = () => void close()
  let closed: Promise<void> | undefined
  const close = () => {
    closed ??= shutDown()
    return closed
  }
  async function shutDown(): Promise<void> {
    clearInterval(clock)
    applications?.close()
    await Promise.all([runner.rest(), handlers.stop()])
    await new Promise((resolve) => {
      http.close(resolve)
      http.closeAllConnections()
    })
    db.close()
  }
  await new Promise<void>((resolve, reject) => {
    http.once("error", reject)
    http.listen(options.port, "127.0.0.1", resolve)
  })
  const { port } = http.address() as AddressInfo
  base = `http://127.0.0.1:${port}`
  saveServerFile(options.folder, { port, key })
  if (!applications) begin()
  return {
    base,
    get modelRequests() {
      return models.script?.requests ?? []
    },
    close,
  }
}
