import { sanitizeNoteName } from "../../../common/notes/noteNames.ts"
import type { Shadow, ShadowEntry, VaultSyncChange } from "../mirrorRecords.ts"
import { nameHere, noteHash, shadowByName } from "./mirrorPush.ts"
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
  /** The server's ids of the notes here, by their keys; not of those that are deleted now. */
  readonly #ids: Map<string, string>

  constructor(store: VaultStore, changes: readonly VaultSyncChange[], shadow: Shadow, pushed: Record<string, string>) {
    this.#store = store
    this.#shadow = { ...shadow }
    this.#changes = [...changes].sort((a, b) => this.#turnOf(a) - this.#turnOf(b))
    const agreed = Array.from(shadowByName(shadow, store), ([key, { hash }]) => [key, hash] as const)
    this.#seen = new Map([...agreed, ...Object.entries(pushed)])
    const deleted = new Set(changes.flatMap((change) => (change.deleted ? change.id : [])))
    const kept = Object.entries(shadow).filter(([id]) => !deleted.has(id))
    this.#ids = new Map(kept.map(([id, entry]) => [noteKey(nameHere(entry, store)), id]))
  }

  /** Names become free first, and then go to the notes that have them elsewhere too. */
  #turnOf({ id, name, deleted }: VaultSyncChange): number {
    // A note that was renamed elsewhere still has to be here when it comes under its new name.
    if (deleted) return 3
    const known = this.#shadow[id]
    if (known && noteKey(known.name) !== noteKey(name)) return 0
    return sanitizeNoteName(name) === name ? 1 : 2
  }

  run(): PullResult {
    const waiting: VaultSyncChange[] = []
    let applied = 0
    for (const change of this.#changes) {
      const outcome = this.#applyChange(change, waiting)
      if (outcome === "waits") waiting.push(change)
      if (outcome === "changed") applied += 1
    }
    return { applied, shadow: this.#shadow, waiting }
  }

  #applyChange(change: VaultSyncChange, waiting: readonly VaultSyncChange[]): Outcome {
    try {
      return change.deleted ? this.#remove(change, waiting) : this.#write(change)
    } catch {
      // Not readable or not writable at the moment.
      return "waits"
    }
  }

  /** A note that was written here since stays, and is a new one to the server. */
  #remove(change: VaultSyncChange, waiting: readonly VaultSyncChange[]): Outcome {
    const entry = this.#shadow[change.id]
    const local = entry && this.#noteOf(entry)
    const isGone = !local || entry.hash !== noteHash(local) || this.#isMadeAgain(change)
    if (!isGone) {
      // One that waits may be this one under its new name.
      if (waiting.some(({ deleted, content }) => !deleted && isAlike(local.content, normalizeBody(content))))
        return "waits"
      const removed = this.#store.remove(local.name)
      if (!removed.ok) return "waits"
    }
    delete this.#shadow[change.id]
    return isGone ? "unchanged" : "changed"
  }

  #write(change: VaultSyncChange): Outcome {
    const entry = this.#shadow[change.id]
    const isRenamed = entry !== undefined && noteKey(entry.name) !== noteKey(change.name)
    const local = this.#localNote(change)
    const incoming = noteOf(change)
    const name = local?.name ?? this.#freeName(change.name)
    const known = [this.#seen.get(noteKey(name)), hashOf(local)].find((hash) => hash && isHashOf(incoming, name, hash))
    // This is how the pushed notes come back. Writing them again would look like an edit, and would undo a newer one.
    if (known && !isRenamed) {
      this.#agree(change, name, known)
      return "unchanged"
    }
    if (!this.#isSeen(name, local)) return "waits"
    const gone = local ? undefined : this.#goneNote(incoming)
    const replaced = local ?? (gone?.content === incoming.content ? gone : undefined)
    const linking = replaced ? this.#store.linksTo(replaced.name).filter((name) => this.#isSeen(name)) : []
    const written = this.#store.write(
      {
        ...incoming,
        name:
          local && !isRenamed && this.#isTaken(change.name, local) ? local.name : this.#freeName(change.name, replaced),
        ...(replaced && { prevName: replaced.name }),
      },
      gone?.rawExtra,
    )
    this.#agree(change, written.name, noteHash(written))
    // Their links follow a new name, which is no edit of the user's.
    for (const name of linking) this.#seen.set(noteKey(name), hashOf(this.#store.freshNote(name)))
    return "changed"
  }

  #agree({ id, name, revision }: VaultSyncChange, localName: string, hash: string): void {
    this.#shadow[id] = { name, here: localName, revision, hash }
    this.#seen.set(noteKey(localName), hash)
    this.#ids.set(noteKey(localName), id)
  }

  #noteOf(entry: ShadowEntry): NoteRecord | undefined {
    return this.#store.freshNote(nameHere(entry, this.#store), "as written")
  }

  /** The note here that the change is about. One of the same name can be another: the name rule makes some names one. */
  #localNote({ id, name }: VaultSyncChange): NoteRecord | undefined {
    const entry = this.#shadow[id]
    if (entry) return this.#noteOf(entry)
    const found = this.#store.freshNote(name)
    const foundId = found && this.#ids.get(noteKey(found.name))
    return foundId === undefined || foundId === id ? found : undefined
  }

  #isTaken(name: string, by?: NoteRecord): boolean {
    const stored = name === by?.name ? name : sanitizeNoteName(name)
    return this.#store.holds(stored) && noteKey(stored) !== noteKey(by?.name ?? "")
  }

  #freeName(name: string, owner?: NoteRecord): string {
    let free = name
    for (let number = 2; this.#isTaken(free, owner); number++) free = `${sanitizeNoteName(name)} ${number}`
    return free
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
      const note = entry && this.#noteOf(entry)
      return note && entry.hash === noteHash(note) ? [{ note, likeness: likeness(note.content, content) }] : []
    })
    const [best] = gone.sort((a, b) => b.likeness - a.likeness)
    return best && best.likeness >= ALIKE ? best.note : undefined
  }
}

const hashOf = (note: NoteRecord | undefined): string => (note ? noteHash(note) : "")

/** Also when the note has another name here. */
const isHashOf = (note: Incoming, here: string, hash: string): boolean =>
  [note.name, sanitizeNoteName(note.name), here].some((name) => hash === noteHash({ ...note, name }))

const ALIKE = 0.5
const isAlike = (a: string, b: string): boolean => likeness(a, b) >= ALIKE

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
