const FALLBACK = "2026-06-25T00:00:00.000Z"

export const isoTime = (ms = Date.now()): string => new Date(ms).toJSON() ?? FALLBACK
