import { sanitizeNoteName } from "../../../common/notes/noteNames.ts"
import type { Shadow, ShadowEntry, VaultSyncChange } from "../mirrorRecords.ts"
import { noteHash, shadowByName } from "./mirrorPush.ts"
import { isNoteType, type NoteRecord, normalizeBody, noteKey } from "./noteRecord.ts"
import type { VaultStore } from "./vaultStore.ts"

export interface PullResult {
  /** How many notes were written or removed. */
  readonly applied: number
  readonly shadow: Shadow
  /** Changes that must not or cannot be made now, to be tried again. */
  readonly waiting: readonly VaultSyncChange[]
}

/**
 * Makes the changes of other devices here. A note is only written over or removed when the server has its present text:
 * `pushed` says what it was told in this pass, by the notes' keys, and the shadow what it knew before. Anything else was
 * written meanwhile. Its change waits, and with the next push the server keeps both texts.
 */
export function applyChanges(
  store: VaultStore,
  changes: readonly VaultSyncChange[],
  shadow: Shadow,
  pushed: Readonly<Record<string, string>>,
): PullResult {
  const pull = new Pull(store, changes, shadow, pushed)
  return store.together(() => pull.run())
}

type Outcome = "changed" | "unchanged" | "waits"

class Pull {
  readonly #store: VaultStore
  readonly #changes: readonly VaultSyncChange[]
  readonly #shadow: Record<string, ShadowEntry>
  /** The fingerprints that the server has seen of the notes here, by their keys; "" for a deletion. */
  readonly #seen: Map<string, string>

  constructor(store: VaultStore, changes: readonly VaultSyncChange[], shadow: Shadow, pushed: Record<string, string>) {
    this.#store = store
    // Deletions last: a note that was renamed elsewhere still has to be here when it comes under its new name.
    this.#changes = [...changes.filter(({ deleted }) => !deleted), ...changes.filter(({ deleted }) => deleted)]
    this.#shadow = { ...shadow }
    const agreed = Array.from(shadowByName(shadow), ([key, { hash }]) => [key, hash] as const)
    this.#seen = new Map([...agreed, ...Object.entries(pushed)])
  }

  run(): PullResult {
    const waiting: VaultSyncChange[] = []
    let applied = 0
    for (const change of this.#changes) {
      const outcome = this.#applyChange(change, waiting.length > 0)
      if (outcome === "waits") waiting.push(change)
      if (outcome === "changed") applied += 1
    }
    return { applied, shadow: this.#shadow, waiting }
  }

  #applyChange(change: VaultSyncChange, isOneWaiting: boolean): Outcome {
    try {
      if (!change.deleted) return this.#write(change)
      // The note that waits may be this one under its new name.
      return isOneWaiting ? "waits" : this.#remove(change)
    } catch {
      // Not readable or not writable at the moment.
      return "waits"
    }
  }

  /** A note that was written here since stays, and is a new one to the server. */
  #remove(change: VaultSyncChange): Outcome {
    const entry = this.#shadow[change.id]
    const local = entry && this.#store.freshNote(entry.name)
    const isGone = !local || entry.hash !== noteHash(local) || this.#isMadeAgain(change)
    if (!isGone) {
      const removed = this.#store.remove(local.name)
      if (!removed.ok) return "waits"
    }
    delete this.#shadow[change.id]
    return isGone ? "unchanged" : "changed"
  }

  #write(change: VaultSyncChange): Outcome {
    const entry = this.#shadow[change.id]
    const oldName = entry && noteKey(entry.name) !== noteKey(change.name) ? entry.name : undefined
    const local = this.#store.freshNote(oldName ?? change.name)
    const incoming = noteOf(change)
    const name = local?.name ?? change.name
    const known = [this.#seen.get(noteKey(name)), hashOf(local)].find((hash) => hash && isHashOf(incoming, hash))
    // This is how the pushed notes come back. Writing them again would look like an edit, and would undo a newer one.
    if (known && !oldName) {
      this.#agree(change, name, known)
      return "unchanged"
    }
    if (!this.#isSeen(name, local)) return "waits"
    const gone = local ? undefined : this.#goneNote(incoming)
    const replaced = local ?? (gone?.content === incoming.content ? gone : undefined)
    const linking = replaced ? this.#store.linksTo(replaced.name).filter((name) => this.#isSeen(name)) : []
    const written = this.#store.write({ ...incoming, ...(replaced && { prevName: replaced.name }) }, gone?.rawExtra)
    this.#agree(change, written.name, noteHash(written))
    // Their links follow a new name, which is no edit of the user's.
    for (const name of linking) this.#seen.set(noteKey(name), hashOf(this.#store.freshNote(name)))
    return "changed"
  }

  #agree({ id, name, revision }: VaultSyncChange, localName: string, hash: string): void {
    this.#shadow[id] = { name, revision, hash }
    this.#seen.set(noteKey(localName), hash)
  }

  #isSeen(name: string, note = this.#store.freshNote(name)): boolean {
    return hashOf(note) === (this.#seen.get(noteKey(name)) ?? "")
  }

  /** Deleted and made again elsewhere: the newer one updates the note here. */
  #isMadeAgain({ name }: VaultSyncChange): boolean {
    return this.#changes.some((other) => !other.deleted && noteKey(other.name) === noteKey(name))
  }

  /**
   * A note that was renamed elsewhere comes as a new one beside the deletion of the old. The old one has what only this
   * computer knows: when it was made, and the header lines of the user's own.
   */
  #goneNote({ content }: Incoming): NoteRecord | undefined {
    const gone = this.#changes.flatMap((change) => {
      const entry = change.deleted && !this.#isMadeAgain(change) ? this.#shadow[change.id] : undefined
      const note = entry && this.#store.freshNote(entry.name)
      return note && entry.hash === noteHash(note) ? [{ note, likeness: likeness(note.content, content) }] : []
    })
    const [best] = gone.sort((a, b) => b.likeness - a.likeness)
    return best && best.likeness >= 0.5 ? best.note : undefined
  }
}

const hashOf = (note: NoteRecord | undefined): string => (note ? noteHash(note) : "")

/** Also when the name rule has changed the name here. */
const isHashOf = (note: Incoming, hash: string): boolean =>
  hash === noteHash(note) || hash === noteHash({ ...note, name: sanitizeNoteName(note.name) })

/** Which share of their lines two texts have in common. */
function likeness(a: string, b: string): number {
  const [linesOfA, linesOfB] = [new Set(a.split("\n")), new Set(b.split("\n"))]
  const common = [...linesOfA].filter((line) => linesOfB.has(line)).length
  return common / Math.max(linesOfA.size, linesOfB.size)
}

type Incoming = ReturnType<typeof noteOf>

/** Fields that are empty on the server are emptied here. */
function noteOf(change: VaultSyncChange) {
  return {
    name: change.name,
    content: normalizeBody(change.content),
    type: isNoteType(change.type) ? change.type : ("fact" as const),
    scope: change.scope || "global",
    scopeName: change.scope_name || null,
    tags: change.tags ?? [],
    pinned: Boolean(change.pinned),
    sourceChatId: change.source_chat_id || null,
    artifactId: change.artifact_id || null,
  }
}
