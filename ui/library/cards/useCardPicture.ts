import { type RefObject, useEffect, useState } from "react"
import { docPlaceholderHtml, previewHtml } from "../../../common/documents/previewPages.ts"
import { isFileKind } from "../../../common/fileKinds.ts"
import type { CardPictureRequest } from "../../../common/records/library.ts"
import { getBridge } from "../../bridge.ts"
import { readLibraryDoc } from "../../engine/libraryDocs.ts"
import { quietly } from "../../state/quietly.ts"
import { contentStamp } from "./contentStamp.ts"
import { inPictureTurn } from "./pictureTurns.ts"

export interface PicturedDocument {
  readonly kind: string
  readonly title: string
  /** A document of this computer's Library. */
  readonly localId?: string | undefined
  /** Changes whenever that document does. */
  readonly stamp?: string | undefined
  /** Any other document: its text, and a name for it. */
  readonly content?: string | undefined
  readonly memKey?: string | undefined
}

export interface CardPicture {
  /** The address of a picture that the host has taken. */
  readonly picture?: string
  /** A page that stands in for it. */
  readonly page?: string
  /** Nothing more will come. */
  readonly isDone: boolean
}

/** What a card shows of its document, once it is `wanted`. Each refresh takes a new picture. */
export function useCardPicture(
  document: PicturedDocument,
  card: RefObject<Element | null>,
  wanted: boolean,
  refreshes: number,
) {
  const [shown, setShown] = useState<CardPicture>({ isDone: false })
  const [isBusy, setIsBusy] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)
  const { kind, title, localId, stamp, content, memKey } = document

  // biome-ignore lint/correctness/useExhaustiveDependencies: the fields say which document it is, the stamp that it has changed
  useEffect(() => {
    // A file of the cloud has no text that could still arrive.
    if (!wanted || (localId === undefined && content === undefined && !isFileKind(kind))) return
    let isOld = false
    setIsBusy(true)
    setHasFailed(false)
    const element = card.current!
    const order = async () => (isOld ? null : takePicture(document, refreshes))
    // One that is there already waits for none that has to be drawn.
    const stored = refreshes > 0 ? Promise.resolve(null) : storedPicture(localId)
    void stored
      .then((picture) => picture ?? inPictureTurn(element, order))
      .then(async (picture) => {
        if (isOld) return
        const next = picture ? { picture } : { page: (await standIn(document)) ?? undefined }
        if (isOld) return
        setShown({ ...(next as Partial<CardPicture>), isDone: true })
        setIsBusy(false)
      })
    return () => {
      isOld = true
    }
  }, [wanted, localId, stamp, content, memKey, kind, title, refreshes])

  // A picture may be gone by the time it is loaded.
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    if (!hasFailed) return
    let isOld = false
    void standIn(document).then((page) => !isOld && setShown({ ...(page && { page }), isDone: true }))
    return () => {
      isOld = true
    }
  }, [hasFailed])

  return { ...shown, isBusy, onPictureError: () => setHasFailed(true) }
}

/** Whether the host takes pictures of such a document. */
export function isPhotographed({ kind, localId }: PicturedDocument): boolean {
  return getBridge()?.library?.thumb !== undefined && (!isFileKind(kind) || localId !== undefined)
}

async function storedPicture(localId: string | undefined): Promise<string | null> {
  if (localId === undefined) return null
  const answer = await quietly(getBridge()?.library?.thumb?.({ id: localId, stored: true }))
  return answer?.ok ? answer.url : null
}

async function takePicture(document: PicturedDocument, refreshes: number): Promise<string | null> {
  if (!isPhotographed(document)) return null
  const order = await quietly(orderOf(document))
  if (!order) return null
  const answer = await quietly(getBridge()?.library?.thumb?.({ ...order, ...(refreshes > 0 && { force: true }) }))
  if (!answer?.ok) return null
  return refreshes > 0 ? `${answer.url}&r=${refreshes}` : answer.url
}

async function orderOf(document: PicturedDocument): Promise<CardPictureRequest | null> {
  const { kind, title, localId, content, memKey } = document
  if (localId !== undefined) return { id: localId }
  const page = previewHtml(kind, content, title)
  if (!memKey || content === undefined || page === null) return null
  const isServed = await getBridge()?.docHost?.put?.(memKey, page)
  return isServed ? { memKey, stamp: contentStamp(content) } : null
}

async function standIn({ kind, title, localId, content }: PicturedDocument): Promise<string | null> {
  const openable = getBridge()?.library?.read !== undefined
  if (isFileKind(kind)) return docPlaceholderHtml(kind, title, { openable })
  return previewHtml(kind, content ?? (localId && (await readLibraryDoc(localId))), title)
}
