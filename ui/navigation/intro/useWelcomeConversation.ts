import { useCallback, useEffect, useMemo, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { ModelMessage } from "../../../common/records/models.ts"
import type { TourStop } from "../../../common/records/workspace.ts"
import { currentViewport } from "../../kit/viewport.ts"
import { useAppStore } from "../../state/store.ts"
import { WELCOME_MESSAGE } from "./conciergePrompt.ts"
import type { WelcomeActions } from "./conciergeTools.ts"
import { runWelcomeConversation } from "./runWelcomeConversation.ts"
import { typeOutWords } from "./typeOutWords.ts"

const WELCOME_DEFAULT_CLOSING = "Create your account and everything here is yours to keep."
const FIRST_WORD_MS = 420
const HANDOVER_MS = 700
const QUICK_HANDOVER_MS = 50

/** What the conversation has led to so far. */
interface Outcome {
  readonly stops: readonly TourStop[] | null
  readonly isFinished: boolean
  readonly closing: string
}

/** The conversation of the welcome screen, from its first message to the tour. */
export function useWelcomeConversation() {
  const [reply, setReply] = useState("")
  const [answer, setAnswer] = useState("")
  const [step, setStep] = useState(0)
  const [burst, setBurst] = useState(0)
  const [isBusy, setIsBusy] = useState(false)
  const [status, setStatus] = useState<"preparing" | "leaving" | null>(null)
  const [error, setError] = useState<string | null>(null)

  const history = useRef<ModelMessage[]>([{ role: "assistant", content: WELCOME_MESSAGE }])
  const outcome = useRef<Outcome>({ stops: null, isFinished: false, closing: WELCOME_DEFAULT_CLOSING })
  const cancelCurrent = useRef<() => void>(() => undefined)
  const cancel = useCallback(() => cancelCurrent.current(), [])
  useEffect(() => cancel, [cancel])

  const actions = useMemo<WelcomeActions>(() => {
    const reach = (reached: number) => setStep((now) => Math.max(now, reached))
    const profile = () => useAppStore.getState().settings.introProfile
    const { patchSettings } = useAppStore.getState()
    return {
      setAccent(accent, colorName) {
        patchSettings({ accent, accentUserSet: true, introProfile: { ...profile(), colorName } })
        reach(1)
        setBurst((count) => count + 1)
      },
      setName(preferredName) {
        patchSettings({ preferredName })
        reach(2)
      },
      saveProfile(profession, summary) {
        patchSettings({ introProfile: { ...profile(), profession, summary } })
        reach(3)
      },
      showTour(stops) {
        outcome.current = { ...outcome.current, stops }
        setStatus(null)
        reach(3)
      },
      finish(closing) {
        outcome.current = { ...outcome.current, isFinished: true, closing: closing || WELCOME_DEFAULT_CLOSING }
      },
    }
  }, [])

  const begin = () => {
    const add = (text: string) => setReply((now) => now + text)
    if (useAppStore.getState().settings.reduceMotion) add(WELCOME_MESSAGE)
    else cancelCurrent.current = typeOutWords(WELCOME_MESSAGE, add, () => undefined, FIRST_WORD_MS)
  }

  const run = async () => {
    setIsBusy(true)
    setError(null)
    setReply("")
    try {
      const hasAccount = useAppStore.getState().account !== null
      const callbacks = {
        onText: (text: string) => setReply((now) => now + text),
        onToolStart: (name: string) => name === "show_tour" && !outcome.current.stops && setStatus("preparing"),
        registerCancel: (cancelRun: () => void) => {
          cancelCurrent.current = cancelRun
        },
      }
      await runWelcomeConversation(history.current, actions, callbacks, { hasAccount })
      setStatus(null)
      const { stops, isFinished } = outcome.current
      if (stops || isFinished) {
        setStatus(stops ? "leaving" : null)
        cancelCurrent.current = handOver(outcome.current)
      }
    } catch (failure) {
      setStatus(null)
      setError(messageOf(failure) || "Something went wrong.")
    }
    setIsBusy(false)
  }

  const send = (text: string) => {
    if (!text.trim() || isBusy) return
    cancel()
    history.current.push({ role: "user", content: text.trim() })
    setAnswer(text.trim())
    void run()
  }

  return { reply, answer, step, burst, isBusy, status, error, begin, send, retry: () => void run(), cancel }
}

/** Leads on to the tour, or to the sign-in without one. Answers how to prevent it. */
function handOver({ stops, closing }: Outcome): () => void {
  const { account, settings, startIntroTour, endIntroTour, endIntro } = useAppStore.getState()
  const goToAccount = () => (account ? endIntro(true) : endIntroTour())
  if (!stops) {
    goToAccount()
    return () => undefined
  }
  const open = () => {
    startIntroTour(stops, closing)
    // A phone has no room for the tour's card. In the workspace it waits for a wider window.
    if (currentViewport.isMobile && !account) endIntroTour()
  }
  const timer = setTimeout(open, settings.reduceMotion ? QUICK_HANDOVER_MS : HANDOVER_MS)
  return () => clearTimeout(timer)
}
