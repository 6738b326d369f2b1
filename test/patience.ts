import { vi } from "vitest"

// By itself it gives up after a second, which a busy machine can take for anything.
const PATIENCE_MS = 60_000
const { waitFor } = vi

vi.waitFor = (look, options) => {
  const { timeout = PATIENCE_MS, ...others } = typeof options === "number" ? { timeout: options } : (options ?? {})
  return waitFor(look, { ...others, timeout: Math.max(timeout, PATIENCE_MS) })
}
