import type { CoEditSession } from "../../collab/session/coEditSession.ts"
import { readLibraryDoc } from "../../engine/libraryDocs.ts"
import { mergeTexts } from "./mergeTexts.ts"

const MIRROR_WRITE_QUIET_MS = 900
const MIRROR_WRITE_MAX_WAIT_MS = 4_000

interface Mirror {
  readonly docId: string
  /** Writes the local file. */
  save(text: string): Promise<void>
}

/**
 * Keeps the local file of a shared document and its live session alike. The agent writes the file while people type in
 * the session, so whatever goes either way is merged with what has changed there since both were last equal.
 */
export class MirroredSession {
  readonly #session: CoEditSession
  readonly #mirror: Mirror
  /** The text from which both sides have gone on. */
  #base = ""
  #timer: ReturnType<typeof setTimeout> | undefined
  #burstAt: number | undefined

  constructor(session: CoEditSession, mirror: Mirror) {
    this.#session = session
    this.#mirror = mirror
  }

  get #shared(): string {
    return this.#session.ytext.toString()
  }

  /** Brings the file up to what others have done while nobody here was looking. */
  async start(): Promise<void> {
    this.#session.doc.on("update", this.#writeSoon)
    this.#base = (await readLibraryDoc(this.#mirror.docId)) ?? ""
    await this.#write()
  }

  /** Gives what the agent has made of the file to everybody. */
  async push(file: string): Promise<void> {
    const shared = this.#shared
    if (!file || file === shared) return
    const merged = mergeTexts(this.#base, shared, file)
    if (merged !== shared) this.#session.restore(merged)
    this.#base = file
    if (merged !== file) await this.#save(merged, merged)
  }

  /** What has not been written by then stays in the session and on the server. */
  stop(): void {
    clearTimeout(this.#timer)
    this.#session.doc.off("update", this.#writeSoon)
    void this.#session.close()
  }

  /** When typing pauses, and at the latest a few seconds after it has begun. */
  readonly #writeSoon = (): void => {
    const now = Date.now()
    this.#burstAt ??= now
    clearTimeout(this.#timer)
    const left = this.#burstAt + MIRROR_WRITE_MAX_WAIT_MS - now
    this.#timer = setTimeout(() => void this.#write(), Math.max(0, Math.min(MIRROR_WRITE_QUIET_MS, left)))
  }

  async #write(): Promise<void> {
    this.#burstAt = undefined
    const shared = this.#shared
    if (shared === this.#base) return
    const file = (await readLibraryDoc(this.#mirror.docId)) ?? this.#base
    const merged = mergeTexts(this.#base, shared, file)
    // What the agent has added stays in the file alone until its turn has ended.
    if (merged === file) this.#base = shared
    else await this.#save(merged, shared)
  }

  /** A file that could not be written still has the old text, so the next change tries again. */
  async #save(text: string, base: string): Promise<void> {
    try {
      await this.#mirror.save(text)
      this.#base = base
    } catch {
      // The file stays behind for now.
    }
  }
}
