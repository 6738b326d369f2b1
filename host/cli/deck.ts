import { customAlphabet } from "nanoid"
import { isRecord, listOf, textOf } from "../../common/json.ts"
import type { HostResult } from "../../common/records/account.ts"
import type { DeckItem } from "../../common/records/terminals.ts"
import { readJson, writeJson } from "../files/jsonFile.ts"
import type { Host } from "../host.ts"

const MAX_TEXT_CHARS = 32_768
const newId = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 8)

/** The prompts and commands that the user has saved, newest first. */
export function createDeck(host: Host) {
  const deckFile = () => host.dataFile("deck.json")

  function readDeck(): readonly DeckItem[] {
    const stored = listOf(readJson<unknown>(deckFile(), []))
    // The file is our own; what lacks these two is not.
    return stored.filter((item) => isRecord(item) && item.id && typeof item.text === "string") as readonly DeckItem[]
  }

  function writeDeck(changed: readonly DeckItem[]): HostResult {
    const isWritten = writeJson(deckFile(), changed)
    host.push("deck.onChanged")
    return isWritten ? { ok: true } : { ok: false, error: "The saved prompts could not be written to disk." }
  }

  function save(input: Partial<DeckItem>): HostResult<{ item: DeckItem }> {
    if (!textOf(input?.text).trim()) return { ok: false, error: "Deck items need text." }
    const known = readDeck()
    const place = known.findIndex(({ id }) => id === input.id)
    const now = Date.now()
    const item: DeckItem = {
      id: input.id || newId(),
      label: textOf(input.label).slice(0, 80) || "Untitled",
      text: textOf(input.text).slice(0, MAX_TEXT_CHARS),
      kind: input.kind === "command" ? "command" : "prompt",
      description: textOf(input.description).slice(0, 200),
      createdAt: known[place]?.createdAt ?? now,
      updatedAt: now,
    }
    const written = writeDeck(place < 0 ? [item, ...known] : known.with(place, item))
    return written.ok ? { ok: true, item } : written
  }

  const remove = (id: string): HostResult => writeDeck(readDeck().filter((item) => item.id !== id))

  return { items: readDeck, save, remove }
}
