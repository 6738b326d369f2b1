import { appendFileSync, renameSync, statSync } from "node:fs"

const MAX_BYTES = 20 * 1024 * 1024

let file: string | null = null

/** Until this is called nothing is logged. */
export function logEngineTo(path: string): void {
  file = path
}

/** Appends one line about a model turn. Logging never disturbs a turn. */
export function engineLog(record: { readonly ev: string; readonly [field: string]: unknown }): void {
  if (!file) return
  try {
    if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > MAX_BYTES) renameSync(file, `${file}.1`)
  } catch {
    // A busy file keeps growing until the next try.
  }
  try {
    appendFileSync(file, `${JSON.stringify({ t: new Date().toISOString(), ...record })}\n`)
  } catch {
    // A log that cannot be written is simply not written.
  }
}
