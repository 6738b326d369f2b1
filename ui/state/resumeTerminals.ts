import { isRecord } from "../../common/json.ts"
import type { UiState } from "../../common/records/settings.ts"
import type { RunningTerminal } from "../../common/records/terminals.ts"
import { getBridge } from "../bridge.ts"
import { quietly } from "./quietly.ts"
import type { GetState, SetState } from "./slice.ts"
import { keepTerminalOutput } from "./terminalOutput.ts"
import { newTerminal } from "./terminals.ts"
import { withoutPanels } from "./tiles.ts"
import type { WorkspaceState } from "./workspaceState.ts"

// Shells go on while the page is loaded again. Their names and places are kept as long as the window.

const STORAGE_KEY = "pmr.terminals"

interface Kept {
  readonly terminals: WorkspaceState["terminals"]
  readonly panels: Pick<UiState, "tiles" | "activeTileId" | "solo" | "fullscreenTileId">
}

export function keepTerminals({ terminals, ui }: WorkspaceState, before: WorkspaceState): void {
  if (terminals === before.terminals && (ui === before.ui || Object.keys(terminals).length === 0)) return
  const { tiles, activeTileId, solo, fullscreenTileId } = ui
  const kept: Kept = { terminals, panels: { tiles, activeTileId, solo, fullscreenTileId } }
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(kept))
}

export async function resumeTerminals(set: SetState, get: GetState): Promise<void> {
  keepTerminalOutput()
  const running = await quietly(getBridge()?.terminal?.resume?.())
  if (running?.length) set(withResumedTerminals(get(), running, readKept()))
}

function readKept(): Kept | null {
  try {
    const kept: unknown = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? "null")
    return isRecord(kept) ? (kept as unknown as Kept) : null
  } catch {
    return null
  }
}

function withResumedTerminals(
  state: WorkspaceState,
  running: readonly RunningTerminal[],
  kept: Kept | null,
): Partial<WorkspaceState> {
  const terminals = Object.fromEntries(
    running.map(({ id, isAlive }) => {
      const unknown = newTerminal(state, {}, { id, now: Date.now() })
      return [id, { ...unknown, ...kept?.terminals[id], isAlive }]
    }),
  )
  const isGone = (id: string) => !terminals[id] && !state.chats[id]
  return { terminals, ui: withoutPanels({ ...state.ui, ...kept?.panels }, isGone) }
}
