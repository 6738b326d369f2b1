import type { ModelMessage } from "../../../common/records/models.ts"
import type { ServerOffers } from "../../../common/records/serverOffers.ts"
import type { TourStop } from "../../../common/records/workspace.ts"
import { useAppStore } from "../../state/store.ts"
import type { WelcomeActions } from "./conciergeTools.ts"
import { guessAccent } from "./guessAccent.ts"
import type { WelcomeCallbacks } from "./runWelcomeConversation.ts"
import { typeOutWords } from "./typeOutWords.ts"

const PAUSE_MS = 500

const scriptedTourStops = ({ alwaysOn }: ServerOffers): readonly TourStop[] => [
  {
    id: "sessions",
    headline: "Where the work happens",
    story:
      "This is Sessions — chats with every frontier model, and Auto mode picks the right one per message. Give a chat a working folder and the agent can actually touch your files. Start here with the task you’d least like to do today.",
  },
  {
    id: "deepdive",
    headline: "The reading, read for you",
    story:
      "See the telescope in the message bar? Deep Dive sends a team of AI agents over a big pile of documents — reading, verifying, citing back to the source. You ask questions; it already did the reading.",
  },
  {
    id: "workflows",
    headline: "The week that runs itself",
    story: `The report you assemble every Monday becomes a workflow: it gathers, drafts, and has it waiting on schedule${alwaysOn ? " — even while the app is closed" : ""}. Build one by describing it; approve the steps once.`,
  },
  {
    id: "memory",
    headline: "It gets to know your work",
    story:
      "The names, the matters, the way you like things phrased — kept in a vault the AI recalls in every future chat, so you stop re-explaining yourself. It fills as you work; you can edit any note.",
  },
  {
    id: "assistant",
    headline: "Never read a manual",
    story:
      "This dock knows the whole app. Ask it how to do anything — or ask it to just do the thing. Ctrl+J from anywhere; this is the one button worth remembering today.",
  },
]

/** The same welcome from fixed texts, while there is no model to hold it. */
export async function runScriptedWelcome(
  history: ModelMessage[],
  actions: WelcomeActions,
  { onText, onToolStart, registerCancel }: WelcomeCallbacks,
): Promise<void> {
  let isCancelled = false
  const say = (text: string) =>
    new Promise<void>((resolve) => {
      history.push({ role: "assistant", content: text })
      const stop = typeOutWords(text, onText, resolve)
      registerCancel(() => {
        isCancelled = true
        stop()
        resolve()
      })
    })
  await new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, document.hidden ? 0 : PAUSE_MS)
    registerCancel(() => {
      isCancelled = true
      clearTimeout(timer)
      resolve()
    })
  })
  if (isCancelled) return

  const answers = history.filter(({ role }) => role === "user")
  const answer = String(answers.at(-1)?.content ?? "")
  if (answers.length <= 1) {
    const { hex, name } = guessAccent(answer)
    onToolStart("set_accent")
    actions.setAccent(hex, name)
    return say(
      `There it goes — ${name}, everywhere. It suits the glass.\n\nNext: what should I call you? A name, a nickname — whatever you like hearing.`,
    )
  }
  if (answers.length === 2) {
    const name = nameIn(answer)
    onToolStart("set_name")
    actions.setName(name)
    return say(
      `${name} it is.\n\nNow, what do you do for work? Be specific: if you’re a lawyer, what kind of law; if you’re a student, what’s your major?`,
    )
  }
  onToolStart("save_profile")
  saveWork(answer, actions)
  await say(
    "That tells me plenty.\n\nEnough talking about the app — let me open the real thing and walk you through it.",
  )
  if (isCancelled) return
  onToolStart("show_tour")
  openTour(actions)
}

/** What the answers to the three questions were to bring about, after a model that has only talked. */
export function actOnAnswers([color = "", name = "", work = ""]: readonly string[], actions: WelcomeActions): void {
  const accent = guessAccent(color)
  actions.setAccent(accent.hex, accent.name)
  actions.setName(nameIn(name))
  saveWork(work, actions)
  openTour(actions)
}

const saveWork = (answer: string, actions: WelcomeActions) =>
  actions.saveProfile(answer.slice(0, 80) || "your work", "")

function openTour(actions: WelcomeActions): void {
  actions.showTour(scriptedTourStops(useAppStore.getState().serverOffers))
  actions.finish("Make an account and everything here — your color, your name, your setup — is yours to keep.")
}

/** "call me Boss, please" is Boss. */
export function nameIn(answer: string): string {
  const said = answer.trim().replace(/^(?:call me|i(?:['’]?| a)m|it['’]?s|my name is)\s+/i, "")
  return (said.split(/[\s,.!]+/).find(Boolean) ?? "friend").slice(0, 24)
}
