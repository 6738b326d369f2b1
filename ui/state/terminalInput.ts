import { getBridge } from "../bridge.ts"
import { wait } from "./quietly.ts"

/** Agents in a terminal take an Enter that comes with a text, or right behind it, for a new line in what is pasted. */
const ENTER_AFTER_MS = 300

/** The lines that are being sent. What is typed into their terminals meanwhile comes after the Enter. */
const lines = new Map<string, Promise<void>>()

export async function writeToTerminal(id: string, text: string): Promise<void> {
  await lines.get(id)
  getBridge()?.terminal?.write?.(id, text)
}

export function sendLineToTerminal(id: string, line: string): Promise<void> {
  const sent = writeToTerminal(id, line)
    .then(() => wait(ENTER_AFTER_MS))
    .then(() => getBridge()?.terminal?.write?.(id, "\r"))
  lines.set(
    id,
    sent.catch(() => {}),
  )
  return sent
}
