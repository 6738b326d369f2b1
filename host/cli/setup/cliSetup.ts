import { messageOf } from "../../../common/failure.ts"
import type { SetupEvent } from "../../../common/records/terminals.ts"
import type { Host } from "../../host.ts"
import type { httpFetch } from "../../http.ts"
import { withInstaller } from "./installers.ts"
import { quoted, runHidden } from "./setupShell.ts"
import { type SignIn, startSignIn } from "./signIn.ts"
import { planOf, type SetupPlan, unsupportedReason } from "./toolPlans.ts"
import { checkCli, probeVersion } from "./toolStatus.ts"

type Send = (event: SetupEvent) => void
type Step = "install" | "login" | "update"

/** One action on one tool, as the user sees it: rows that say what happens, and at the end `done` or `error`. */
interface SetupRun {
  readonly tool: string
  readonly plan: SetupPlan
  readonly send: Send
  /** Nobody waits for it any more. */
  readonly signal: AbortSignal
}

interface CommandEnd {
  /** It was run, and ended well. */
  readonly ok: boolean
  /** Why it was not run. */
  readonly failure?: string
}

/** Installs command-line tools, signs in to them and keeps them current, without the user ever seeing a terminal. */
export class CliSetup {
  readonly #host: Host
  readonly #fetch: typeof httpFetch | undefined
  readonly #inFlight = new Set<string>()
  readonly #liveWriters = new Map<string, SignIn>()

  constructor(host: Host, fetch?: typeof httpFetch) {
    this.#host = host
    this.#fetch = fetch
  }

  async run(tool: string, action: string, send: Send, signal: AbortSignal): Promise<void> {
    const plan = planOf(tool)
    const actions: Readonly<Record<string, (run: SetupRun) => Promise<void>>> = {
      install: async (run) => void (await this.#installEngine(run, send)),
      login: (run) => this.#loginEngine(run),
      connect: (run) => this.#connectEngine(run),
      update: (run) => this.#updateEngine(run),
    }
    const act = Object.hasOwn(actions, action) ? actions[action] : undefined
    if (!act) return send({ type: "error", error: `Unknown setup action "${action}"` })
    if (!plan) return send({ type: "error", error: `Unknown assistant "${tool}".` })
    const error = unsupportedReason(plan, this.#host.shell.life.platform)
    if (error) return send({ type: "error", error, hint: "unsupported" })
    if (plan.guided) return send({ type: "error", error: `${plan.label} is set up by hand.` })
    await act({ tool, plan, signal, send })
  }

  /** Gives the running sign-in of the tool the code from the browser. */
  sendSetupInput(tool: string, code: string): boolean {
    return this.#liveWriters.get(tool)?.sendCode(code) ?? false
  }

  /** Answers whether the tool is installed now; `finish` gets the last event. */
  async #installEngine(run: SetupRun, finish: Send): Promise<boolean> {
    const { plan, send } = run
    const { label } = plan
    return this.#alone(run, `Already setting up ${label}…`, async () => {
      send(row("install", "running", `Installing ${label}…`))
      const { failure } = await this.#carryOut(run)
      if (run.signal.aborted) return false
      const { installed, version } = await probeVersion(this.#host, run.tool)
      send(
        installed
          ? row("install", "done", `${label} installed`)
          : row("install", "error", `${label} didn’t finish installing`),
      )
      if (installed) finish({ type: "done", installed, ...(version && { version }) })
      else send({ type: "error", error: failure ? `${failure} ${byHand(label)}` : unfinished(label) })
      return installed
    })
  }

  async #loginEngine(run: SetupRun): Promise<void> {
    const { tool, plan, send, signal } = run
    await this.#alone(run, `Already setting up ${plan.label}…`, async () => {
      const signIn = startSignIn(this.#host, tool, plan, send, signal)
      this.#liveWriters.set(tool, signIn)
      const failure = await signIn.outcome
        .catch((error) => ({ error: messageOf(error) }))
        .finally(() => this.#liveWriters.delete(tool))
      if (signal.aborted) return
      if (failure) {
        send(row("login", "error", `${plan.label} sign-in didn’t complete`))
        send({ type: "error", ...failure })
      } else {
        send(row("login", "done", `Signed in to ${plan.label}`))
        send({ type: "done", signedIn: true })
      }
    })
  }

  /** Installs what is missing, then signs in, as one run. */
  async #connectEngine(run: SetupRun): Promise<void> {
    const { tool, plan, send, signal } = run
    const { installed, signedIn } = await checkCli(this.#host, tool)
    if (signal.aborted) return
    if (installed && signedIn === true) {
      send(row("login", "done", `Already signed in to ${plan.label}`))
      send({ type: "done", signedIn })
    } else if (installed || (await this.#installEngine(run, () => {}))) await this.#loginEngine(run)
  }

  async #updateEngine(run: SetupRun): Promise<void> {
    const { tool, plan, send, signal } = run
    const { label } = plan
    await this.#alone(run, `Already working on ${label}…`, async () => {
      send(row("update", "running", `Updating ${label}…`))
      const before = await probeVersion(this.#host, tool)
      const { ok, failure } = await this.#carryOut(run, plan.update)
      if (signal.aborted) return
      const { installed, version } = await probeVersion(this.#host, tool)
      // An installer may stumble after its work is done.
      if (installed && (ok || version !== before.version)) {
        send(row("update", "done", `${label} updated${version && ` · ${version}`}`))
        send({ type: "done", installed, ...(version && { version }) })
        return
      }
      const advice = "Try again, or reinstall from Connect Assistants."
      send(row("update", "error", `${label} update didn’t complete`))
      send({ type: "error", error: failure ?? `${label} couldn’t be updated automatically. ${advice}` })
    })
  }

  /** A tool has one action at a time; one that is cancelled makes room at once. */
  async #alone<T>({ tool, send }: SetupRun, refusal: string, act: () => Promise<T>): Promise<T | false> {
    if (this.#inFlight.has(tool)) {
      send({ type: "error", error: refusal })
      return false
    }
    this.#inFlight.add(tool)
    try {
      return await act()
    } finally {
      this.#inFlight.delete(tool)
    }
  }

  /** Runs the command, or else the installer. What it did is for the caller to look at. */
  async #carryOut({ tool, plan, send, signal }: SetupRun, command?: string): Promise<CommandEnd> {
    const { platform } = this.#host.shell.life
    const run = (line: string) =>
      runHidden(this.#host, { command: line, tool, signal, onOutput: (text) => send({ type: "log", text }) })
    const installation = command ? { command } : plan.install[platform]
    if (!installation) return { ok: false, failure: `No update path for ${plan.label} on this platform.` }
    try {
      if ("command" in installation) return { ok: await run(installation.command) }
      const { installer, args = "" } = installation
      const start = (file: string) =>
        platform === "win32"
          ? `Invoke-Expression (Get-Content -Raw ${quoted(file, platform)})`
          : `/bin/bash ${quoted(file, platform)} ${args}`
      return { ok: await withInstaller(this.#host, installer, signal, (file) => run(start(file)), this.#fetch) }
    } catch (error) {
      return { ok: false, failure: messageOf(error) }
    }
  }
}

const row = (step: Step, state: string, label: string): SetupEvent => ({ type: "status", step, state, label })

const byHand = (label: string) => `Install ${label} yourself, then press Retry.`

const unfinished = (label: string) =>
  `${label} didn’t finish installing. It may need your permission to make changes — press Retry, and choose “Yes” if Windows asks. If it keeps failing, restart your computer and try again.`
