import type { HostBridge } from "../../common/bridge.ts"
import { messageOf } from "../../common/failure.ts"
import { type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { permissionModeOf } from "../../common/tools/permissionModeOf.ts"
import { toolError } from "../../common/tools/result.ts"
import { getBridge } from "../bridge.ts"
import type { PageTool } from "../engine/tools/pageTool.ts"
import { useAppStore } from "../state/store.ts"
import { runAgentDesktops } from "./agentMachines.ts"
import { compactUiElements, desktopScreenshotSummary } from "./desktopReading.ts"
import { hasDesktopBridge, isAgentDesktopTarget } from "./desktopTarget.ts"
import { desktopToolSchemas } from "./desktopToolSchemas.ts"
import { listenToDesktop } from "./listening.ts"

type Desktop = HostBridge["desktop"]

const DESKTOP_MARKS_NOTE =
  "The screenshot follows as an image; the numbers on it are the `marks` listed here. Look at it before deciding, and act by `mark`."
const AFTER_STEPS_NOTE =
  "The screenshot after the batch follows as an image, with fresh marks. Check that what you intended actually happened."
const SILENT_PROGRAM_NOTE =
  "This program tells nothing of its controls, so there is nothing to `mark` or name: only the mouse by screen coordinates and the keyboard work there (allow_mouse). Some programs tell of them once they are started again. In a browser's dialog for files, type the path and press Alt+O: Enter may choose nothing."

/** What the model has to know of a window that keeps its controls, or a browser's page, to itself. */
function hiddenControlsNote(title: unknown, controls: unknown, webTree: unknown): string {
  const isSilent = listOf(controls).length === 0
  if (webTree !== "off") return isSilent ? SILENT_PROGRAM_NOTE : ""
  const byHand = "You can still drive the page by screen coordinates with the mouse (allow_mouse)."
  const isFirefox = /firefox/i.test(textOf(title))
  const state = `The page in this browser window is not open to automation, ${isSilent ? "and neither are its toolbar and tabs" : "only its toolbar and tabs are"}`
  // A browser that tells nothing at all has found accessibility switched off for the whole desktop, and ticks no longer help.
  const wayIn = isFirefox
    ? "start Firefox again with GNOME_ACCESSIBILITY=1 in its environment"
    : isSilent
      ? "quit the browser and start it again with both ACCESSIBILITY_ENABLED=1 in its environment and the option --force-renderer-accessibility"
      : 'open chrome://accessibility and tick "Native accessibility API support", or to add --force-renderer-accessibility to Chrome\'s shortcut'
  const reason = isFirefox ? "" : ": Chrome keeps pages hidden unless accessibility is switched on"
  return `${state}${reason}. ${byHand} For actions in the background, ask the user once to ${wayIn}. Then take a new screenshot.`
}

function markedWindowNote({ markedWindow, marks, webTree }: JsonRecord): string {
  return marks ? hiddenControlsNote(recordOf(markedWindow).title, marks, webTree) : ""
}

/** The user's own screen, and the agent's machines. */
export const desktopTools: PageTool = {
  schemas: desktopToolSchemas,
  async run(name, args, { chatId, hearing, run }) {
    const isOnScreen = name !== "agent_desktops" && name !== "desktop_listen" && !isAgentDesktopTarget(args)
    // The window makes room, and stays in sight while somebody else uses the screen. On its way it could meet a click.
    if (isOnScreen) await useAppStore.getState().setCompanion(true, chatId)
    if (run.isAborted()) return toolError("The user stopped the turn before this call ran.")
    const chat = useAppStore.getState().chats[chatId]
    const apps = permissionModeOf(chat) === "bypass" ? undefined : (chat?.desktopApps ?? [])
    return runDesktopTool(name, args, getBridge()?.desktop, { hearing, caller: chatId, apps })
  },
}

interface DesktopToolOptions {
  /** Whether the model can be given sound. */
  readonly hearing?: boolean
  /** The chat whose marks are meant. */
  readonly caller?: string
  /** The programs of the user's screen that steps may touch; all where the user is not asked. */
  readonly apps?: readonly string[] | undefined
}

/** Runs one call through the host. Never fails. */
export async function runDesktopTool(
  name: string,
  args: JsonRecord,
  desktop: Desktop,
  { hearing = true, caller, apps }: DesktopToolOptions = {},
): Promise<ToolResult> {
  if (!desktop || !hasDesktopBridge(desktop)) return toolError("The desktop is only available in the desktop app.")
  try {
    switch (name) {
      case "agent_desktops":
        return await runAgentDesktops(args, desktop.vms)
      case "desktop_act":
        return await act(args, desktop, caller, apps)
      case "desktop_listen":
        return await listenToDesktop(args, desktop, hearing)
      case "desktop_read":
        return await readWindow(args, desktop, caller)
      case "desktop_screenshot":
        return await takeScreenshot(args, desktop, caller)
      case "desktop_windows":
        return await listWindows(args, desktop)
      default:
        return toolError(`Unknown desktop tool "${name}".`)
    }
  } catch (error) {
    return toolError(`desktop tool failed: ${messageOf(error)}`)
  }
}

type OpenDesktop = NonNullable<Desktop>

async function listWindows({ where }: JsonRecord, desktop: OpenDesktop): Promise<ToolResult> {
  const answer = await desktop.windows?.({ where })
  if (!answer?.ok) return toolError(answer?.error || "Could not list the windows.")
  const windows = listOf(answer.windows)
    .map(recordOf)
    .map(({ title, process, hwnd, x, y, w, h, foreground, minimized }) => ({
      title,
      app: process,
      hwnd,
      at: [x, y],
      size: [w, h],
      ...(foreground ? { foreground: true } : {}),
      ...(minimized ? { minimized: true } : {}),
    }))
  return success({ count: windows.length, windows })
}

async function readWindow(
  { where, window, query, max }: JsonRecord,
  desktop: OpenDesktop,
  caller?: string,
): Promise<ToolResult> {
  const answer = await desktop.elements?.({ where, window, query, max, caller })
  if (!answer?.ok) return toolError(answer?.error || "Could not read the window.")
  const controls = compactUiElements(answer.elements)
  return success({
    window: answer.window,
    count: controls.length,
    controls,
    ...(answer.webTree && answer.webTree !== "n/a" ? { page_tree: answer.webTree } : {}),
    note: joined(
      "Numbers are valid as `mark` targets until the next screenshot or read.",
      answer.isCut === true && "The window may have more controls than these: pass a higher `max`, or a `query`.",
      !query && hiddenControlsNote(answer.window, controls, answer.webTree),
    ),
  })
}

async function takeScreenshot(args: JsonRecord, desktop: OpenDesktop, caller?: string): Promise<ToolResult> {
  const { where, window, monitor, region, marks, max_width } = args
  const answer = await desktop.screenshot?.({ where, window, monitor, region, marks, max_width, caller })
  if (!answer?.ok) return toolError(answer?.error || "Could not capture the screen.")
  const hasNoMarks = answer.marks && !listOf(answer.marks).length
  const whole = hasNoMarks ? "The screenshot follows as an image. Look at it before deciding." : DESKTOP_MARKS_NOTE
  const note = region ? "A full-resolution crop; its `area` gives its place on the screen." : whole
  return success(
    {
      ...desktopScreenshotSummary(answer),
      note: joined(note, markedWindowNote(answer)),
    },
    answer.screenshot,
  )
}

async function act(
  args: JsonRecord,
  desktop: OpenDesktop,
  caller?: string,
  apps?: readonly string[],
): Promise<ToolResult> {
  const { where, actions, allow_mouse, window, screenshot } = args
  if (!listOf(actions).length) return toolError("desktop_act requires a non-empty `actions` array.")
  const answer = await desktop.act?.({
    where,
    actions,
    allow_mouse: Boolean(allow_mouse),
    window,
    screenshot,
    caller,
    apps,
  })
  if (!answer?.ok) return toolError(answer?.error || "The actions could not be run.")
  const picture = textOf(answer.screenshot)
  return success(
    {
      results: answer.results,
      ...(picture && desktopScreenshotSummary(answer)),
      note: joined(
        answer.stopped
          ? "The user pressed Stop. What is marked as skipped has not been done."
          : outcomeNote(listOf(answer.results).map(recordOf)),
        placeNote(answer),
        picture
          ? joined(AFTER_STEPS_NOTE, markedWindowNote(answer))
          : Boolean(answer.screenshot_error) &&
              `No screenshot could be taken afterwards (${answer.screenshot_error}); take one.`,
      ),
    },
    picture,
  )
}

function outcomeNote(results: readonly JsonRecord[]): string {
  if (results.some(({ refused }) => refused)) {
    return "The user stopped it (they moved the mouse or pressed Esc); the remaining steps did not run. Do not resume on your own — ask them."
  }
  if (results.some(({ halted }) => halted)) {
    return "The user went on typing, which ended the steps. Look at what has been done, and go on with the steps that are left."
  }
  const failures = results.filter(({ ok, skipped }) => ok === false && !skipped)
  if (failures.some(({ error }) => textOf(error).includes("allow_mouse"))) {
    return "A step needs the real mouse or keyboard. Tell the user what you need to do with it and why, and only then call again with allow_mouse: true."
  }
  if (!failures.length) return ""
  return "A step failed and the ones after it were not run — see `results`. Look at the screenshot before trying again."
}

function placeNote({ on, foregroundUsed }: JsonRecord): string {
  if (on === "agent") return "This ran on the agent's own desktop; the user's own screen was untouched."
  if (foregroundUsed) return "The mouse and keyboard were used; the user has them back now."
  return "Everything ran in the background; the user kept their mouse."
}

function success(fields: JsonRecord, picture?: unknown): ToolResult {
  const image = textOf(picture)
  return { ok: true, result: JSON.stringify({ ok: true, ...fields }), ...(image && { images: [image] }) }
}

const joined = (...sentences: readonly (string | false)[]): string => sentences.filter(Boolean).join(" ")
