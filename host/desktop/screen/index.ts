/** The user's own desktop, seen and used by the agent. Only where this system lets programs do that. */
import { messageOf } from "../../../common/failure.ts"
import { asText, type JsonRecord, listOf, recordOf } from "../../../common/json.ts"
import { getCredentials } from "../../credentials/index.ts"
import type { Host } from "../../host.ts"
import { openExternal } from "../../window/openExternal.ts"
import { type Area, captureArea, screenSize } from "./capture.ts"
import { type Control, listControls } from "./controls.ts"
import { canUseScreen } from "./runTool.ts"
import { runSteps } from "./steps.ts"
import { findWindow, listWindows, type ScreenWindow } from "./windows.ts"

const DEFAULT_WIDTH = 1400
const MAX_MARKS = 150

export function registerScreen(host: Host): void {
  if (!canUseScreen(process.platform, process.env)) return
  /** What marks name until the next picture or reading. */
  let marked: readonly Control[] = []

  type Operation = (options: JsonRecord) => Promise<JsonRecord>
  const answering = (operation: Operation) => async (given: unknown) => {
    const options = recordOf(given)
    const place = asText(options.where).trim()
    if (place && place !== "screen") return { ok: false, error: "There are no machines of your own on this computer." }
    try {
      return getCredentials().secretsVault.redact({ ok: true, ...(await operation(options)) })
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }

  async function look({ window, region, marks, max_width: width }: JsonRecord): Promise<JsonRecord> {
    const screen = await screenSize()
    const target = await findWindow(asText(window))
    const area = regionOf(region) ?? (window && target ? visiblePart(target, screen) : screen)
    const isMarked = marks === undefined ? !region : marks === true
    if (isMarked) marked = target ? await listControls(target, MAX_MARKS) : []
    const capture = await captureArea(area, Number(width) || DEFAULT_WIDTH, isMarked ? marked : [])
    const front = (await listWindows()).find(({ foreground }) => foreground)
    return {
      ...capture,
      ...(front && { foreground: { title: front.title, process: front.process } }),
      ...(isMarked &&
        target && { markedWindow: { title: target.title }, marks: marked, webTree: pageState(target, marked) }),
    }
  }

  host.handle(
    "desktop.windows",
    answering(async () => ({ windows: await listWindows() })),
  )
  host.handle("desktop.screenshot", answering(look))
  host.handle(
    "desktop.elements",
    answering(async ({ window, query, max }) => {
      const target = await findWindow(asText(window))
      const found = target ? await listControls(target, Number(max) || MAX_MARKS) : []
      marked = found
      const wanted = asText(query).toLowerCase()
      return {
        window: target?.title,
        elements: found.filter(({ name }) => name.toLowerCase().includes(wanted)),
        ...(target && { webTree: pageState(target, found) }),
      }
    }),
  )
  host.handle(
    "desktop.resolve",
    answering(async ({ actions, window }) => {
      const names = listOf(actions).map((step) => asText(recordOf(step).window) || asText(window))
      const targets = await Promise.all([...new Set(names)].map((name) => findWindow(name).catch(() => undefined)))
      const programs = new Set(targets.flatMap((target) => target?.process || []))
      return { apps: [...programs].map((process) => ({ process })) }
    }),
  )
  host.handle(
    "desktop.act",
    answering(async ({ actions, window, allow_mouse: allowMouse, screenshot }) => {
      const outcome = await runSteps(actions, {
        window: asText(window),
        allowMouse: allowMouse === true,
        marked,
        expand: (text, windowTitle) => getCredentials().secretsVault.expand(text, { windowTitle }).text,
        open: (path) => (/^https?:/i.test(path) ? openExternal(host, path) : host.shell.system.path(path)),
      })
      if (screenshot === false) return outcome
      const picture = await look({ window }).catch((error) => ({ screenshot_error: messageOf(error) }))
      return { ...outcome, ...picture }
    }),
  )
}

function regionOf(region: unknown): Area | null {
  const [left, top, right, bottom] = listOf(region).map(Number)
  if (left === undefined || top === undefined || right === undefined || bottom === undefined) return null
  return { x: left, y: top, w: Math.max(1, right - left), h: Math.max(1, bottom - top) }
}

function visiblePart({ x, y, w, h }: ScreenWindow, screen: Area): Area {
  const [left, top] = [Math.max(0, x), Math.max(0, y)]
  return { x: left, y: top, w: Math.min(screen.w, x + w) - left, h: Math.min(screen.h, y + h) - top }
}

/** Browsers keep their pages from automation unless they are asked to show them. */
function pageState({ process }: ScreenWindow, controls: readonly Control[]): string {
  if (!/brave|chrom|edge|firefox|opera/i.test(process)) return "n/a"
  return controls.some(({ type }) => type === "document web") ? "on" : "off"
}
