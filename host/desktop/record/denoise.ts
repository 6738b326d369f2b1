import { isNoiseFile, KINDS, type RecordedEvent, sameControl, sortEvents } from "./events.ts"

export interface DenoiseOptions {
  readonly modifyWindowMs?: number | undefined
}

const MODIFY_WINDOW_MS = 1500
/** Focus that stays shorter only passed by. */
const PASSING_FOCUS_MS = 400

/** The events in order, without what programs do by themselves and with bursts of the same as one. */
export function denoise(
  events: readonly RecordedEvent[],
  { modifyWindowMs = MODIFY_WINDOW_MS }: DenoiseOptions = {},
): RecordedEvent[] {
  const ordered = sortEvents(events).filter(({ kind, path }) => !kind.startsWith("file.") || !isNoiseFile(path))
  const kept: RecordedEvent[] = []
  for (const [index, event] of ordered.entries()) {
    const last = kept.at(-1)
    const next = ordered[index + 1]
    if (last && isSameWrite(last, event, modifyWindowMs)) kept[kept.length - 1] = { ...last, t: event.t }
    else if (last && event.kind === KINDS.UI_VALUE && last.kind === event.kind && sameControl(last, event)) {
      const { value: _, ...control } = last
      kept[kept.length - 1] = { ...control, ...(event.value !== undefined && { value: event.value }), t: event.t }
    } else if (!isPassing(event, next) && !isSameWindow(last, event)) kept.push({ ...event })
  }
  return kept
}

function isSameWrite(last: RecordedEvent, event: RecordedEvent, windowMs: number): boolean {
  if (event.kind !== KINDS.FILE_MODIFIED || last.path !== event.path || event.t - last.t > windowMs) return false
  // A new file is reported as created and then as modified.
  return last.kind === KINDS.FILE_MODIFIED || last.kind === KINDS.FILE_CREATED
}

const isPassing = (event: RecordedEvent, next: RecordedEvent | undefined) =>
  event.kind === KINDS.UI_FOCUS && next?.kind === KINDS.UI_FOCUS && next.t - event.t < PASSING_FOCUS_MS

const isSameWindow = (last: RecordedEvent | undefined, event: RecordedEvent) =>
  event.kind === KINDS.WINDOW_FOCUS &&
  last?.kind === KINDS.WINDOW_FOCUS &&
  last.title === event.title &&
  last.processName === event.processName
