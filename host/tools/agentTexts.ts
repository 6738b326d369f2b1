import { versionOf } from "../library/savedFiles.ts"

// Texts that agents have written whole since the application started. All others may be somebody else's.

const known = new Set<string>()

export function noteAgentText(content: string | Uint8Array): void {
  known.add(versionOf(content))
}

export const isAgentText = (content: string | Uint8Array): boolean => known.has(versionOf(content))
