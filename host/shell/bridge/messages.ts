/** What page and host say to each other. Both sides are ours, so neither checks what it gets. */

/** Without an id it is a one-way message. */
export interface PageMessage {
  readonly id?: number
  readonly name: string
  readonly args: unknown[]
}

export type HostMessage =
  | { readonly id: number; readonly value?: unknown }
  | { readonly id: number; readonly error: string }
  | { readonly channel: string; readonly values: unknown[] }

/**
 * A message as the host sends it: its JSON text, or where the page finds that text when it is long. `answers` is the id
 * of the request; without one it was pushed.
 */
export type Delivery = { readonly text: string } | { readonly pieces: readonly string[]; readonly answers?: number }

/** The function by which the page sends. The page's script takes it away before anyone else can see it. */
export const SEND_BINDING = "pmrSend"
/** The function that takes a list of deliveries. */
export const RECEIVE_FUNCTION = "pmrReceive"
/** What the page's script finds beside itself. */
export const SETTINGS_GLOBAL = "pmrSettings"

export interface ScriptSettings {
  readonly platform: string
  readonly development: boolean
  /** For the application's own page only. */
  readonly facts?: Readonly<Record<string, unknown>>
}

/** Messages of the page's script itself, beside those of the areas. */
export const OWN = {
  reload: "shell:reload",
  openOutside: "shell:openOutside",
  resized: "shell:resized",
  filePaths: "shell:filePaths",
} as const

/** JSON would turn absent arguments at the end into null. */
export function withoutAbsentEnd(values: unknown[]): unknown[] {
  const last = values.findLastIndex((value) => value !== undefined)
  return values.slice(0, last + 1)
}
