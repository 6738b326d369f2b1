import { readdir, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { messageOf } from "../../common/failure.ts"
import { inTurn } from "../files/inTurn.ts"
import { writeAtomic } from "../files/writeAtomic.ts"
import type { HiddenPages } from "../shell/shell.ts"
import { withTimeLimit } from "../timeLimit.ts"
import { createSparePage, loadDocument, type SparePage, settle } from "./hiddenDocument.ts"
import { isDocumentKey } from "./memoryDocuments.ts"

// The window in which a document is drawn, and the picture that is kept of it.
const LOGICAL_W = 1280
const LOGICAL_H = 800
const CARD_W = 760
const CARD_H = 475
/** As the viewer shows a page that has no colour of its own. */
const BACKGROUND = "#FFFFFF"
const SETTLE_TIMEOUT_MS = 5_000
const CAPTURE_TIMEOUT_MS = 12_000
const PAINT_MS = 250
const MAX_CACHED = 400

/** A page of a PDF is a picture that comes late, and without it there is nothing to see. */
const HEIGHT = `(() => {
  const { documentElement: root, body, images } = document
  const isAwaited = (image) => !image.complete && image.getBoundingClientRect().top < innerHeight
  if ([...images].some(isAwaited)) return 0
  return body?.firstElementChild ? Math.max(root.scrollHeight, body.scrollHeight, 1) : 0
})()`

interface PictureOrder {
  readonly key: string
  readonly url: string
  /** Changes with the content of the document. */
  readonly stamp?: string | undefined
  readonly force?: boolean | undefined
  /** Nothing is drawn for it. */
  readonly stored?: boolean | undefined
}

type PictureResult =
  { readonly ok: true; readonly file: string; readonly stamp: string } | { readonly ok: false; readonly error: string }

/** Still pictures of documents, each made once for each content. */
export interface LibraryThumbs {
  ensure(order: PictureOrder): Promise<PictureResult>
  /** The picture's file, or null when there is none for this content. */
  serve(key: string, stamp: string): Promise<string | null>
  remove(key: string): Promise<void>
}

export function createLibraryThumbs(hidden: HiddenPages, folder: string): LibraryThumbs {
  /** By the file that is being made. */
  const pending = new Map<string, Promise<PictureResult>>()
  const spare = createSparePage(hidden, { width: LOGICAL_W, height: LOGICAL_H, background: BACKGROUND, isLight: true })
  const fileOf = (key: string, stamp: string) => join(folder, `${key}__${stamp}.png`)

  async function make(file: string, { key, url }: PictureOrder): Promise<void> {
    if (await exists(file)) return
    await writeAtomic(file, await capture(spare, url))
    await removeAllBut(key, file)
    await pruneAll(folder)
  }

  async function removeAllBut(key: string, kept?: string): Promise<void> {
    const names = (await readdir(folder).catch(() => [])).filter((name) => name.startsWith(`${key}__`))
    const old = names.map((name) => join(folder, name)).filter((file) => file !== kept)
    await Promise.all(old.map((file) => rm(file, { force: true })))
  }

  return {
    async ensure(order) {
      const { key, url, force, stored } = order
      if (!isDocumentKey(key)) return { ok: false, error: "Bad thumbnail key." }
      if (!/^pmr-doc:\/\//.test(url)) return { ok: false, error: "Bad document URL." }
      const stamp = safeStamp(order.stamp)
      const file = fileOf(key, stamp)
      if (force) await rm(file, { force: true })
      else if (await exists(file)) return { ok: true, file, stamp }
      if (stored) return { ok: false, error: "There is no picture yet." }
      let picture = pending.get(file)
      if (!picture) {
        // One document at a time, whoever asks.
        picture = inTurn(folder, () => make(file, order))
          .then((): PictureResult => ({ ok: true, file, stamp }))
          .catch((error): PictureResult => ({ ok: false, error: messageOf(error) }))
          .finally(() => pending.delete(file))
        pending.set(file, picture)
      }
      return picture
    },
    async serve(key, stamp) {
      const file = isDocumentKey(key) ? fileOf(key, safeStamp(stamp)) : null
      return file && (await exists(file)) ? file : null
    },
    async remove(key) {
      if (isDocumentKey(key)) await removeAllBut(key)
    },
  }
}

const safeStamp = (stamp: string | undefined): string => (stamp ?? "").replace(/\W/g, "").slice(0, 40) || "0"

const exists = (file: string): Promise<boolean> =>
  stat(file).then(
    (found) => found.isFile(),
    () => false,
  )

async function capture(spare: SparePage, url: string): Promise<Uint8Array> {
  const page = await spare.take()
  try {
    await loadDocument(page, url)
    // Cards come in rows, and opening a page takes about as long as this one now stands still.
    spare.prepare()
    await settle(page, HEIGHT, SETTLE_TIMEOUT_MS)
    await wait(PAINT_MS)
    if (page.destroyed) throw new Error("window closed")
    const picture = await withTimeLimit(
      page.capture({ width: CARD_W, height: CARD_H }),
      CAPTURE_TIMEOUT_MS,
      "capture timed out",
    )
    if (picture.empty) throw new Error("the render produced an empty frame")
    return picture.png
  } finally {
    await page.destroy()
  }
}

async function pruneAll(folder: string): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.endsWith(".png"))
  if (names.length <= MAX_CACHED) return
  const files = await Promise.all(
    names.map(async (name) => {
      const file = join(folder, name)
      return { file, time: (await stat(file).catch(() => null))?.mtimeMs ?? 0 }
    }),
  )
  const oldest = files.sort((a, b) => a.time - b.time).slice(0, -MAX_CACHED)
  await Promise.all(oldest.map(({ file }) => rm(file, { force: true })))
}
