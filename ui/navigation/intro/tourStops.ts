import type { NavTab } from "../../../common/records/workspace.ts"

interface TourPlace {
  readonly title: string
  readonly tab: NavTab
  /** The Assistant's dock is open there. */
  readonly assistant?: true
  /** What is on the screen, as the concierge is told. */
  readonly shows: string
}

/** The places of the application that a guided tour can stop at. */
export const TOUR_STOPS = {
  sessions: {
    title: "Sessions",
    tab: "sessions",
    shows:
      "the chat workspace: every frontier model, Auto mode that picks the model for each message, side-by-side tiles, working folders that let the agent touch real files, connected apps, and a developer terminal",
  },
  assistant: {
    title: "The Assistant",
    tab: "sessions",
    assistant: true,
    shows:
      "the Assistant dock opens on the right. It knows the whole application and can explain anything or just do it; Ctrl+J from anywhere. This is the button to remember",
  },
  deepdive: {
    title: "Deep Dive",
    tab: "sessions",
    shows:
      "the Sessions tab, while you narrate the telescope button of the message bar: a team of sub-agents that fans out over a big question or a pile of documents",
  },
  linked: {
    title: "Linked chats & Fork Tree",
    tab: "forktree",
    shows:
      "every conversation as a branching map: forking a chat to try two directions, and linking two chats so that one can consult the other",
  },
  library: {
    title: "Library",
    tab: "library",
    shows:
      "living documents and dashboards that the AI builds and keeps editing with them: they point at a paragraph and say what should change",
  },
  workflows: {
    title: "Workflows",
    tab: "workflows",
    shows: "repeatable automations of several steps, with schedules and approval gates",
  },
  memory: {
    title: "Memory",
    tab: "memory",
    shows:
      "the vault of durable notes that the AI writes and recalls across chats; teams add a shared Company Brain there",
  },
} as const satisfies Readonly<Record<string, TourPlace>>

export type TourStopId = keyof typeof TOUR_STOPS
export const TOUR_STOP_IDS = Object.keys(TOUR_STOPS) as readonly TourStopId[]

/** A stop that nobody knows is told over the chats. */
export function tourPlace(id: string): TourPlace {
  const known = TOUR_STOP_IDS.find((stop) => stop === id)
  return known ? TOUR_STOPS[known] : { ...TOUR_STOPS.sessions, title: id }
}
