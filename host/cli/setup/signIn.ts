import { setTimeout as wait } from "node:timers/promises"
import type { SetupEvent } from "../../../common/records/terminals.ts"
import type { Host } from "../../host.ts"
import { findTool } from "../findTool.ts"
import { credMtime, credsPresent } from "./credentialTime.ts"
import { type Conversation, quoted, startHidden } from "./setupShell.ts"
import { SignInOutput, type SignInWish } from "./signInOutput.ts"
import { binName, type SetupPlan } from "./toolPlans.ts"

const LOGIN_TIMEOUT_MS = 180_000
const POLL_MS = 1500
const LAST_LOOK_MS = 1200
const SILENCE_MS = 250

/** A sign-in that runs, and can be given the code from the browser. */
export interface SignIn {
  sendCode(code: string): boolean
  /** Null once somebody is signed in, else why not; the reason of a cancelled sign-in is nobody's business. */
  readonly outcome: Promise<SignInFailure | null>
}

interface SignInFailure {
  readonly error: string
  readonly hint?: "timeout"
}

/**
 * Signs in to a tool by its own command, which opens the browser. That somebody is signed in shows in the tool's files,
 * not in what it says; some tools then go on running, and are ended.
 */
export function startSignIn(
  host: Host,
  tool: string,
  plan: SetupPlan,
  send: (event: SetupEvent) => void,
  cancelled: AbortSignal,
): SignIn {
  const done = new AbortController()
  const signal = AbortSignal.any([cancelled, done.signal])
  const reader = new SignInOutput(plan.signIn?.markers ?? [])
  let conversation: Conversation | undefined
  let silence: NodeJS.Timeout | undefined

  const report = (label: string) => send({ type: "status", step: "login", state: "running", label })

  function answer(wishes: readonly SignInWish[]): void {
    for (const wish of wishes) {
      if (wish.kind === "confirmation") conversation?.write("\r")
      else if (wish.kind === "address") {
        send({ type: "auth_url", url: wish.url })
        report("Waiting for you to finish signing in…")
      } else {
        send({ type: "auth_code_required" })
        report("Enter the code from your browser to finish signing in…")
      }
    }
  }

  function take(text: string): void {
    if (signal.aborted) return
    send({ type: "log", text })
    answer(reader.take(text))
    clearTimeout(silence)
    silence = setTimeout(() => {
      if (!signal.aborted) answer(reader.settle())
    }, SILENCE_MS)
  }

  async function run(): Promise<SignInFailure | null> {
    const places = { home: host.shell.paths.home(), platform: host.shell.life.platform, env: process.env }
    const before = await credMtime(tool, places)
    const isNew = async () => {
      const now = await credMtime(tool, places)
      return now > 0 && now !== before
    }
    report(`Opening ${plan.label} sign-in…`)
    const command = await commandOf(host, tool, plan)
    conversation = await startHidden(host, { command, tool, signal, onOutput: take })
    let hasEnded = false
    const ended = conversation.ended.then(() => {
      hasEnded = true
    })

    for (const end = Date.now() + LOGIN_TIMEOUT_MS; Date.now() < end; ) {
      await Promise.race([wait(POLL_MS, undefined, { signal }), ended])
      if (hasEnded) await wait(LAST_LOOK_MS, undefined, { signal })
      if (await isNew()) return null
      if (!hasEnded) continue
      // A tool that has nothing to do for somebody who is signed in ends at once, and some keep no file to look at.
      if ((await credsPresent(tool, places)) !== false) return null
      return {
        error: `${plan.label} sign-in didn’t finish. Tap “Open sign-in page” to finish in your browser, then press Retry.`,
      }
    }
    return {
      error: "Sign-in timed out. Click “Open sign-in page” to finish in your browser, then press Retry.",
      hint: "timeout",
    }
  }

  return {
    outcome: run().finally(() => {
      clearTimeout(silence)
      done.abort()
    }),
    sendCode(code) {
      if (!conversation) return false
      conversation.write(`${code.trim()}\r`)
      reader.codeSent()
      return true
    },
  }
}

async function commandOf(host: Host, tool: string, { signIn }: SetupPlan): Promise<string> {
  const found = await findTool(host, tool)
  const { platform } = host.shell.life
  // By its place, because the shell may look for it elsewhere.
  const program = found ? quoted(found.program, platform) : binName(tool)
  return `${platform === "win32" ? "& " : ""}${program} ${signIn?.loginArgv ?? ""}`.trim()
}
