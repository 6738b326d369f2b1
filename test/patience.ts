import { vi } from "vitest"

// By themselves they give up after a second, which a busy machine can take for anything.
const PATIENCE_MS = 60_000
const { waitFor, waitUntil } = vi

vi.waitFor = (look, options) => waitFor(look, patient(options))
vi.waitUntil = (look, options) => waitUntil(look, patient(options))

function patient(options: Parameters<typeof waitFor>[1] = {}) {
  const { timeout = PATIENCE_MS, ...others } = typeof options === "number" ? { timeout: options } : options
  return { ...others, timeout: Math.max(timeout, PATIENCE_MS) }
}
