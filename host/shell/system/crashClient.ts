import { createRequire } from "node:module"
import type { EventItem } from "@sentry/core"
import { httpFetch } from "../../http.ts"
import type { CrashClient } from "../shell.ts"

type Core = typeof import("@sentry/core")
type Server = typeof import("@sentry/core/server")
type Client = InstanceType<Server["ServerRuntimeClient"]>
type StartOptions = Parameters<CrashClient["start"]>[0]

const FLUSH_MS = 2000
const SEND_TIMEOUT_MS = 30_000

export interface HostCrashClient extends CrashClient {
  /** The page's process has ended. */
  pageCrashed(reason: string): void
  /** Waits a moment for what has not been sent yet. */
  flush(): Promise<void>
}

/** Reports to a Sentry service once it has been started, and does nothing before. */
export function createCrashClient(): HostCrashClient {
  const require = createRequire(import.meta.url)
  let started: { readonly core: Core; readonly client: Client; readonly options: StartOptions } | undefined

  return {
    start(options) {
      const core = require("@sentry/core") as Core
      const client = createClient(core, require("@sentry/core/server") as Server, options)
      started = { core, client, options }
      // The quit that follows sends it off.
      process.on("uncaughtExceptionMonitor", (error) => client.captureException(error))
      return true
    },
    send({ message, level, tags, user, context, attachment }) {
      if (!started) throw new Error("Crash reports are off.")
      const { core, client } = started
      const scope = new core.Scope()
      scope.setTags(tags)
      if (user) scope.setUser(user)
      scope.setContext("bug_report", context)
      if (attachment) {
        const { filename, data, type } = attachment
        scope.addAttachment({ filename, data, contentType: type })
      }
      client.captureMessage(message, level, undefined, scope)
    },
    fromPage(text) {
      if (!started) return
      const { core, client, options } = started
      const [header, items] = core.parseEnvelope(text)
      // The page's client knows neither the address of the service nor which version it belongs to, and it adds
      // the headers of the browser as `request`.
      const { dsn: _, ...headerWithoutAddress } = header as { dsn?: unknown }
      for (const [{ type }, event] of items as EventItem[]) {
        if (type === "event")
          Object.assign(event, { release: options.release, environment: options.environment, request: undefined })
      }
      void client.getTransport()?.send([headerWithoutAddress, items] as Parameters<typeof core.serializeEnvelope>[0])
    },
    pageCrashed(reason) {
      started?.client.captureException(new Error(`The page's process has ended: ${reason}`))
    },
    async flush() {
      await started?.client.flush(FLUSH_MS)
    },
  }
}

function createClient(core: Core, server: Server, { dsn, release, environment }: StartOptions): Client {
  const client = new server.ServerRuntimeClient({
    dsn,
    release,
    environment,
    integrations: [],
    platform: "node",
    runtime: { name: "node", version: process.version },
    stackParser: core.createStackParser(server.nodeStackLineParser()),
    transport: (options) =>
      core.createTransport(options, async ({ body }) => {
        const response = await httpFetch(options.url, {
          method: "POST",
          body,
          headers: options.headers,
          timeoutMs: SEND_TIMEOUT_MS,
        })
        await response.arrayBuffer()
        const { headers, status } = response
        return {
          statusCode: status,
          headers: {
            "x-sentry-rate-limits": headers.get("x-sentry-rate-limits"),
            "retry-after": headers.get("retry-after"),
          },
        }
      }),
  })
  client.init()
  return client
}
