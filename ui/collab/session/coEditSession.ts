import { Awareness } from "y-protocols/awareness"
import type * as Y from "yjs"
import { bytesToBase64 } from "../../../common/base64.ts"
import { messageOf } from "../../../common/failure.ts"
import { authorColor } from "../../../common/hash.ts"
import { withUnixLineEnds } from "../../../common/lineEnds.ts"
import type { CollabPresenceEntry, CollabSyncReply, CollabSyncRequest } from "../../../common/records/coediting.ts"
import { splicesBetween } from "../../../common/sharedText.ts"
import { takeUpdate } from "../../../common/takeUpdate.ts"
import { callServer, isGone } from "../../account/callServer.ts"
import { wait } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import {
  type AuthorRange,
  authorForClient,
  authorsOf,
  type CollabAuthor,
  collabAuthorRanges,
  sharedTextOf,
} from "./authorship.ts"
import { acquireCollabClientId, isOpenInThisPage, releaseCollabClientId } from "./clientIds.ts"
import { applyState, applyUpdates, encodeState, joinDocument, type Seed } from "./joinDocument.ts"
import { editedPlaces, type LiveEdit } from "./liveEdits.ts"
import { isPeerOrigin, isRemoteOrigin } from "./origins.ts"
import {
  type CollabPeer,
  drawnCursor,
  type PointedSection,
  type PresentCopy,
  readPresence,
  resolveSelection,
  TypingStamps,
} from "./presence.ts"
import { ACCESS_ENDED, READ_ONLY_NOW } from "./problems.ts"
import { UnsentEdits } from "./unsentEdits.ts"

const COLLAB_POLL_MS = 1_200
const NUDGE_MS = 120
const NUDGE_EVERY_MS = 400
const TYPING_STAMP_EVERY_MS = 800
const COLLAB_COMPACT_AFTER = 60
const MAX_AUTHORS = 200
const AUTHOR_MAX_AGE_MS = 60 * 24 * 60 * 60_000
const CLOSE_PATIENCE_MS = 5_000
const DELIVER_AGAIN_MS = 5_000

/** By document the closed copy that still has to deliver edits. A later one has those of the earlier ones, too. */
const delivering = new Map<string, CoEditSession>()

export interface SessionUser {
  readonly email: string
  readonly name: string
  readonly avatarUrl?: string | null
  readonly userId?: string | null
}

export interface SessionOptions {
  /** What is stored as the document's text. By default that is the shared text. */
  readonly mirror?: (doc: Y.Doc) => string
  /** How a document begins that nobody has edited together yet. By default its content becomes the shared text. */
  readonly seed?: Seed
}

/** What a copy shows of itself. The editor adds its `cursor`. */
interface PresenceState {
  readonly user: {
    readonly name: string
    readonly color: string
    readonly email: string
    readonly avatarUrl: string | null
  }
  readonly section?: PointedSection | null
  readonly hover?: PointedSection | null
  readonly typing?: { readonly at: number } | null
}

/**
 * One open copy of a document that several people edit at once. It exchanges edits and presence with the server about
 * once a second, and knows nothing of editors and screens. Whoever opens a session closes it.
 */
export class CoEditSession {
  readonly docId: string
  readonly doc: Y.Doc
  readonly ytext: Y.Text
  readonly awareness: Awareness
  readonly clientId: string

  /** After every exchange with the server. Nobody is there when it has failed. */
  onPeers: (peers: readonly CollabPeer[]) => void = () => {}
  /** After every exchange that failed. It is tried again by itself, with all edits since, unless access has ended. */
  onError: (message: string) => void = () => {}
  /** Called before an editor on the same text has taken the change. */
  onLiveEdits: (edits: readonly LiveEdit[]) => void = () => {}
  onAuthorsChanged: () => void = () => {}

  readonly #authors: Y.Map<unknown>
  readonly #mirror: (doc: Y.Doc) => string
  readonly #unsent: UnsentEdits
  readonly #typing = new TypingStamps()
  /** The number of the last edit on the server that this copy has. */
  #sinceSeq: number
  #pending: Uint8Array[] = []
  /** On their way, and perhaps lost. */
  #sending: readonly Uint8Array[] = []
  /** How many of the edits that wait are also kept for the next opening. */
  #keptEdits = 0
  #timer: ReturnType<typeof setTimeout> | undefined
  #exchange: Promise<void> | null = null
  #lastNudge = 0
  #isStopped = false
  #hasLostAccess = false
  #isReadOnly = false

  static async open(docId: string, user: SessionUser, options: SessionOptions = {}): Promise<CoEditSession> {
    const clientId = acquireCollabClientId(docId)
    try {
      const { doc, seq } = await joinDocument(docId, clientId, options.seed ?? seedText)
      return new CoEditSession(docId, clientId, doc, seq, user, options.mirror ?? textOfDocument)
    } catch (error) {
      releaseCollabClientId(docId, clientId)
      throw error
    }
  }

  private constructor(
    docId: string,
    clientId: string,
    doc: Y.Doc,
    seq: number,
    user: SessionUser,
    mirror: (doc: Y.Doc) => string,
  ) {
    this.docId = docId
    this.clientId = clientId
    this.doc = doc
    this.ytext = sharedTextOf(doc)
    this.awareness = new Awareness(doc)
    this.#authors = authorsOf(doc)
    this.#mirror = mirror
    this.#sinceSeq = seq
    this.#unsent = new UnsentEdits(docId, user.email)
    this.#sendUnsentEdits()

    doc.on("update", (update: Uint8Array, origin: unknown) => {
      if (!isRemoteOrigin(origin)) this.#pending.push(update)
    })
    this.ytext.observe((event, { origin }) => this.#emitLiveEdits(event, origin))
    this.#authors.observe(() => this.onAuthorsChanged())

    const { email, name, avatarUrl = null } = user
    const color = authorColor(email || name)
    this.awareness.setLocalStateField("user", { name, color, email, avatarUrl } satisfies PresenceState["user"])
    this.#registerSelf(user, color)
    window.addEventListener("pagehide", this.#keepUnsentEdits)
    this.#scheduleTick(COLLAB_POLL_MS)
  }

  // ---- the text and its authors ----

  /** Makes the shared text equal to this one, and changes only what differs. Without an origin undo takes it back. */
  restore(wanted: string, origin: string | null = null): void {
    if (this.#isStopped) return
    const before = this.ytext.toString()
    const text = withUnixLineEnds(wanted)
    if (before === text) return
    this.doc.transact(() => {
      for (const { at, remove, insert } of splicesBetween(before, text)) {
        this.ytext.delete(at, remove)
        this.ytext.insert(at, insert)
      }
    }, origin)
    // Whoever has handed the text over counts on it from now on.
    this.#keepUnsentEdits()
  }

  /** Whether something was changed here that the server has not got yet. */
  get hasUnsentEdits(): boolean {
    return this.#pending.length + this.#sending.length > 0
  }

  get hasLostAccess(): boolean {
    return this.#hasLostAccess
  }

  snapshot(): { readonly state_b64: string; readonly markdown: string } {
    return { state_b64: encodeState(this.doc), markdown: this.#mirror(this.doc) }
  }

  attribution(): readonly AuthorRange[] {
    return collabAuthorRanges(this.ytext, (clientId) => authorForClient(this.#authors, clientId))
  }

  #registerSelf({ email, name, avatarUrl = null, userId = null }: SessionUser, color: string): void {
    const clientID = String(this.doc.clientID)
    const entry: CollabAuthor = {
      clientID,
      session: this.clientId,
      userId,
      email,
      name,
      avatarUrl,
      color,
      at: Date.now(),
    }
    // In one update, which the server can tell from an edit.
    this.doc.transact(() => {
      this.#authors.set(clientID, entry)
      this.#pruneAuthors()
    })
  }

  #pruneAuthors(): void {
    if (this.#authors.size <= MAX_AUTHORS) return
    const writing = new Set(this.attribution().map(({ author }) => author?.clientID))
    const oldest = Date.now() - AUTHOR_MAX_AGE_MS
    for (const clientID of [...this.#authors.keys()]) {
      const isOld = (authorForClient(this.#authors, clientID)?.at ?? 0) < oldest
      if (isOld && !writing.has(clientID) && clientID !== String(this.doc.clientID)) this.#authors.delete(clientID)
    }
  }

  #emitLiveEdits(event: Y.YTextEvent, origin: unknown): void {
    if (!isPeerOrigin(origin) || !origin.session) return
    const at = Date.now()
    const author = this.#authorForSession(origin.session)
    const edits = editedPlaces(event.delta).map((place) => ({ ...place, author, at }))
    if (edits.length > 0) this.onLiveEdits(edits)
  }

  #authorForSession(session: string): CollabAuthor | null {
    for (const clientID of this.#authors.keys()) {
      const author = authorForClient(this.#authors, clientID)
      if (author?.session === session) return author
    }
    return null
  }

  // ---- what the others see of this copy ----

  setSection(section: PointedSection | null): void {
    this.#point("section", section)
  }

  setHover(hover: PointedSection | null): void {
    this.#point("hover", hover)
  }

  setTyping(on: boolean): void {
    const at = this.#ownState()?.typing?.at
    const now = Date.now()
    if (on ? at !== undefined && now - at < TYPING_STAMP_EVERY_MS : at === undefined) return
    this.awareness.setLocalStateField("typing", on ? { at: now } : null)
    this.#nudge()
  }

  #point(field: "section" | "hover", place: PointedSection | null): void {
    const state = this.#ownState()
    if (!state || (state[field]?.path ?? null) === (place?.path ?? null)) return
    this.awareness.setLocalStateField(field, place)
    this.#nudge()
  }

  /** Null once the session is closed. */
  #ownState(): PresenceState | null {
    return this.awareness.getLocalState() as PresenceState | null
  }

  // ---- the exchange with the server ----

  /** Brings the next exchange forward, for what the others want to see at once. */
  #nudge(): void {
    const now = Date.now()
    if (this.#exchange || now - this.#lastNudge < NUDGE_EVERY_MS) return
    this.#lastNudge = now
    this.#scheduleTick(NUDGE_MS)
  }

  #scheduleTick(delayMs: number): void {
    clearTimeout(this.#timer)
    if (!this.#isStopped && !this.#hasLostAccess) this.#timer = setTimeout(() => void this.#tick(), delayMs)
  }

  async #tick(isLeaving = false): Promise<void> {
    this.#exchange = this.#exchangeEdits(isLeaving)
    await this.#exchange
    this.#exchange = null
    this.#scheduleTick(COLLAB_POLL_MS)
  }

  /** Never fails: what could not be delivered waits for the next time. */
  async #exchangeEdits(isLeaving: boolean): Promise<void> {
    this.#sending = this.#pending.splice(0)
    try {
      const answer = await this.#sync({
        updates: this.#sending.map(bytesToBase64),
        presence: { clientID: this.doc.clientID, state: this.awareness.getLocalState() },
        ...(isLeaving && { leave: true }),
      })
      const isTaken = this.#sending.length === 0 || this.#hasTakenEdits(answer)
      if (isTaken) this.#forgetSentEdits()
      applyUpdates(this.doc, answer.updates)
      if (answer.state_seq > this.#sinceSeq) await this.#catchUp(answer.seq)
      else this.#sinceSeq = answer.seq
      this.#applyPresence(answer.presence)
      if (!isTaken) throw new Error(READ_ONLY_NOW)
      if (isLeaving || answer.seq - answer.state_seq > COLLAB_COMPACT_AFTER) await this.#compact()
    } catch (error) {
      this.#pending.unshift(...this.#sending)
      this.#sending = []
      this.#keepUnsentEdits()
      const message = messageOf(error)
      this.#isReadOnly = message === READ_ONLY_NOW
      if (!this.#isReadOnly) this.#applyPresence([])
      this.#hasLostAccess = isGone(error)
      this.onError(this.#hasLostAccess ? ACCESS_ENDED : message)
    }
  }

  #sync(request: Omit<CollabSyncRequest, "client_id" | "since_seq">): Promise<CollabSyncReply> {
    const { clientId: client_id, docId } = this
    return callServer("collabSync", docId, { client_id, since_seq: this.#sinceSeq, ...request })
  }

  /** What somebody sends who may only read is passed over in silence: then nothing is counted beside the others' edits. */
  #hasTakenEdits({ seq, state_seq, updates }: CollabSyncReply): boolean {
    const others = updates.filter(({ client_id }) => client_id !== this.clientId)
    return state_seq > this.#sinceSeq || seq > this.#sinceSeq + others.length
  }

  /** The server has folded edits into its state that this copy lacks. */
  async #catchUp(answeredSeq: number): Promise<void> {
    const state = await callServer("collabState", this.docId)
    if (!state.initialized || !state.state_b64) return
    applyState(this.doc, state.state_b64)
    applyUpdates(this.doc, state.updates)
    this.#sinceSeq = Math.max(answeredSeq, state.seq)
  }

  async #compact(): Promise<void> {
    await this.#sync({ updates: [], compact: { ...this.snapshot(), covers_seq: this.#sinceSeq } })
  }

  // ---- edits that the server has not got ----

  #sendUnsentEdits(): void {
    const edits = this.#unsent.read()
    if (!edits) return
    try {
      takeUpdate(this.doc, edits)
      this.#pending.push(edits)
      this.#keptEdits = 1
    } catch {
      this.#unsent.forget()
    }
  }

  #keepUnsentEdits = (): void => {
    const edits = [...this.#sending, ...this.#pending]
    if (edits.length === this.#keptEdits) return
    this.#unsent.keep(edits)
    this.#keptEdits = edits.length
  }

  #forgetSentEdits(): void {
    this.#sending = []
    if (this.#keptEdits === 0) return
    this.#unsent.forget()
    this.#keptEdits = 0
    // Those that were kept while the exchange was on its way are still waiting.
    this.#keepUnsentEdits()
  }

  // ---- the others ----

  #applyPresence(entries: readonly CollabPresenceEntry[]): void {
    const copies = entries.map(readPresence).filter((copy) => copy !== null && copy.yClientId !== this.doc.clientID)
    const present = copies as readonly PresentCopy[]
    this.#refreshAwareness(present)
    this.#typing.keepOnly(new Set(present.map(({ clientId }) => clientId)))
    const now = Date.now()
    this.onPeers(
      present.map(({ clientId, yClientId, user, cursor, section, hover, typedAt }) => ({
        ...user,
        clientId,
        yClientId,
        selection: resolveSelection(this.ytext, cursor),
        section,
        hover,
        typing: this.#typing.isTyping(clientId, typedAt, now),
      })),
    )
  }

  /** From here an editor takes the carets that it draws. */
  #refreshAwareness(present: readonly PresentCopy[]): void {
    const { states, meta, clientID } = this.awareness
    const added: number[] = []
    const updated: number[] = []
    for (const { yClientId, user, cursor, section, hover } of present) {
      const list = states.has(yClientId) ? updated : added
      list.push(yClientId)
      states.set(yClientId, { user, cursor: drawnCursor(this.ytext, cursor), section, hover })
      meta.set(yClientId, { clock: (meta.get(yClientId)?.clock ?? 0) + 1, lastUpdated: Date.now() })
    }
    const here = new Set([clientID, ...added, ...updated])
    const removed = [...states.keys()].filter((id) => !here.has(id))
    for (const id of removed) {
      states.delete(id)
      meta.delete(id)
    }
    if (added.length + updated.length + removed.length === 0) return
    const change = { added, updated, removed }
    this.awareness.emit("change", [change, "remote"])
    this.awareness.emit("update", [change, "remote"])
  }

  // ---- its end ----

  /** Leaves the document and delivers what is left, later if the server is away now. Never fails. */
  async close(): Promise<void> {
    if (this.#isStopped) return
    this.#isStopped = true
    clearTimeout(this.#timer)
    const running = this.#exchange
    if (running) await Promise.race([running, wait(CLOSE_PATIENCE_MS)])
    if (this.#exchange || this.#hasLostAccess) this.#keepUnsentEdits()
    else await this.#tick(true)
    window.removeEventListener("pagehide", this.#keepUnsentEdits)
    releaseCollabClientId(this.docId, this.clientId)
    void this.#deliverRest().then(() => {
      this.awareness.destroy()
      this.doc.destroy()
    })
  }

  async #deliverRest(): Promise<void> {
    const accountId = useAppStore.getState().account?.id
    delivering.set(this.docId, this)
    const isWanted = () =>
      this.hasUnsentEdits &&
      !this.#hasLostAccess &&
      !this.#isReadOnly &&
      delivering.get(this.docId) === this &&
      useAppStore.getState().account?.id === accountId &&
      // Another copy may have delivered them.
      this.#unsent.read() !== null
    while (isWanted()) {
      await wait(DELIVER_AGAIN_MS)
      // A copy that is open has these edits, too.
      if (isWanted() && !isOpenInThisPage(this.docId)) await this.#tick(true)
    }
    if (delivering.get(this.docId) === this) delivering.delete(this.docId)
  }
}

const textOfDocument = (doc: Y.Doc): string => sharedTextOf(doc).toString()

function seedText(doc: Y.Doc, content: string): void {
  sharedTextOf(doc).insert(0, withUnixLineEnds(content))
}
