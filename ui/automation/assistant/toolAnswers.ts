import type { ToolResult } from "../../../common/records/tools.ts"

/** The answer of a tool that has worked in the workspace. Fields without a value are left out. */
export const toolOk = (fields: Readonly<Record<string, unknown>> = {}): ToolResult => ({
  ok: true,
  result: JSON.stringify({ ok: true, ...fields }),
})

/** An ISO time, or nothing. */
export const isoTime = (time: number | undefined): string | undefined =>
  time ? new Date(time).toISOString() : undefined
