export const DECK = { ink: "1A1A1A", muted: "5A5A5A", accent: "2F6F5E", bg: "FFFFFF" }
