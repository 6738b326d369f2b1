import { asText, isRecord, type JsonRecord, listOf, parseJson } from "../../../common/json.ts"
import type { ToolCall } from "../../../common/records/models.ts"
import type { TourStop } from "../../../common/records/workspace.ts"
import { choice, list, record, text, toolSchema } from "../../../common/tools/schema.ts"
import { TOUR_STOP_IDS } from "./tourStops.ts"

/** What the welcome conversation does to the workspace. */
export interface WelcomeActions {
  readonly setAccent: (hex: string, name: string) => void
  readonly setName: (name: string) => void
  readonly saveProfile: (profession: string, summary: string) => void
  readonly showTour: (stops: readonly TourStop[]) => void
  readonly finish: (closing: string) => void
}

const MIN_STOPS = 3
const MAX_STOPS = 6

const stopsParameter = {
  ...list(
    record({
      "id*": choice(TOUR_STOP_IDS, "The place in the app."),
      "headline*": text("Short and concrete, from the person's own world. Max ~50 chars."),
      "story*": text(
        "2 to 4 sentences: what this part of the app is, what somebody in their profession does with it, and one tip. Concrete nouns from their field, no marketing voice.",
      ),
    }),
    "The stops in the order in which they are shown.",
  ),
  minItems: 4,
  maxItems: MAX_STOPS,
}

export const CONCIERGE_TOOLS = [
  toolSchema(
    "set_accent",
    'Retint the entire app to the user’s color, live, everywhere — call exactly once, in the turn right after they tell you their favorite color. Interpret loose answers ("sunset", "like the ocean") into one specific hex.',
    {
      "hex*": text(
        "#RRGGBB. Mid-brightness and saturated so it reads as an accent on a near-black UI — never near-black, never near-white, never grey.",
      ),
      "name*": text('What to call the color, in the person\'s spirit: "sunset orange", "deep-sea teal".'),
    },
  ),
  toolSchema(
    "set_name",
    "Record what the assistant should call this person, the moment they tell you. Their word wins exactly as given: a first name, a nickname, a title.",
    { "name*": text("Exactly what to call them: a first name, a title or a nickname. Not a sentence.") },
  ),
  toolSchema(
    "save_profile",
    "Record who this person is, once their profession answer is specific enough. The app personalizes itself from this.",
    {
      "profession*": text('Their specific profession in their own words, sharpened: "patent litigator".'),
      "summary*": text("One sentence on what their working life actually involves."),
    },
  ),
  toolSchema(
    "show_tour",
    "Hand the screen to the REAL app and start the guided tour: the actual UI appears and switches surfaces under your narration as the person pages through. 4–6 stops, each a real place in the app plus what someone in THEIR profession does with it and how to use it best.",
    { "stops*": stopsParameter },
  ),
  toolSchema(
    "finish_onboarding",
    "Put the closing on screen. Call in the SAME turn as show_tour, right after it — the person pages through the tour and then meets your close at the end of it.",
    {
      "closing*": text(
        "One warm sentence that invites the person to create their account, so that their color, name and profile are saved.",
      ),
    },
  ),
]

interface ToolAnswer {
  /** For the model. */
  readonly result: string
  /** The welcome is over. */
  readonly finished: boolean
}

export function runWelcomeTool({ name, arguments: json }: ToolCall, actions: WelcomeActions): ToolAnswer {
  const args = json.trim() ? parseJson(json) : {}
  if (!isRecord(args)) return goOn("ERROR: arguments were not valid JSON. Call the tool again.")
  switch (name) {
    case "set_accent":
      return goOn(setAccent(args, actions))
    case "set_name": {
      const given = asText(args.name).trim().slice(0, 60)
      if (!given) return goOn("ERROR: name is required.")
      actions.setName(given)
      return goOn(`Done — they will be addressed as “${given}” across the whole app from now on.`)
    }
    case "save_profile": {
      const profession = asText(args.profession).slice(0, 120).trim()
      if (!profession) return goOn("ERROR: profession is required.")
      actions.saveProfile(profession, asText(args.summary).slice(0, 300))
      return goOn("Profile saved.")
    }
    case "show_tour":
      return goOn(showTour(args, actions))
    case "finish_onboarding":
      actions.finish(asText(args.closing).slice(0, 300))
      return { result: "Onboarding complete — the closing shows at the end of the tour.", finished: true }
    default:
      return goOn(`ERROR: unknown tool ${name}.`)
  }
}

const goOn = (result: string): ToolAnswer => ({ result, finished: false })

function setAccent(args: JsonRecord, actions: WelcomeActions): string {
  const hex = asText(args.hex).trim()
  if (!/^#[\da-f]{6}$/i.test(hex)) return "ERROR: hex must be #RRGGBB. Call set_accent again."
  const name = (asText(args.name) || "your color").slice(0, 60)
  actions.setAccent(hex, name)
  return `Done — the whole app is now tinted ${name} (${hex}).`
}

function showTour(args: JsonRecord, actions: WelcomeActions): string {
  const stops = listOf(args.stops)
    .flatMap((stop) => readStop(stop) ?? [])
    .slice(0, MAX_STOPS)
  if (stops.length < MIN_STOPS) return "ERROR: give 4–6 stops with valid stop ids, headlines and stories."
  actions.showTour(stops)
  const ids = stops.map(({ id }) => id).join(", ")
  return `The tour is staged — ${stops.length} stops (${ids}). The real app takes the screen when this turn ends, switches surfaces as the person pages through, and hands them to the account screen after your closing. Call finish_onboarding now.`
}

function readStop(stop: unknown): TourStop | undefined {
  if (!isRecord(stop) || typeof stop.headline !== "string" || typeof stop.story !== "string") return undefined
  const id = TOUR_STOP_IDS.find((known) => known === stop.id)
  if (!id || !stop.story.trim()) return undefined
  return { id, headline: stop.headline.slice(0, 80), story: stop.story.slice(0, 600) }
}
