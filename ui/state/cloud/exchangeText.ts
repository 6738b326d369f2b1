import { bytesToBase64 } from "../../../common/base64.ts"
import { withUnixLineEnds } from "../../../common/lineEnds.ts"
import { mergeTexts } from "../../../common/mergeTexts.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../quietly.ts"

// The one place where a cloud text is written into a copy on this computer, and the other way round. What is newer is
// never told by a clock: it is whatever differs from the text that the two last had in common.

/** A Library document or a memory note that has a cloud document. */
export interface LocalCopy {
  /** Names it on this computer. */
  readonly key: string
  readonly cloudId: string
  /** What the cloud document says beside its text. It is written here only when it has changed there. */
  readonly facts: string
  /** When the cloud document was changed last, as far as its text is known. */
  readonly updatedAt?: string | undefined
  /** A PDF or Word file, of which two cannot be made one. */
  readonly isFile: boolean
  /** Its changes can never reach the cloud, so they give way. */
  readonly isReadOnly: boolean
  /** Null: it cannot be read. */
  read(): Promise<string | null>
  /** `from` is what was read: an agent may have gone on writing since. */
  write(text: string, withFacts: boolean, from: string): Promise<void>
  /** For two texts that cannot be merged: stores one beside the copy, and answers the other, which is to stand in it. */
  keepBoth(local: string, cloud: string): Promise<string>
}

export interface CloudSide {
  text(): string
  /** Publishes a text that has gone on from `from`. Without it, what was changed here stays here for now. */
  readonly give?: ((text: string, from: string) => unknown) | undefined
}

/** What has happened to the copy here. "reverted": a change that was made here has given way. */
export type Exchange = "unchanged" | "written" | "reverted"

const running = new Map<string, Promise<unknown>>()

/** Brings the copy up to the cloud's text without losing its own changes. Fails with the reason. */
export function exchangeText(copy: LocalCopy, cloud: CloudSide): Promise<Exchange> {
  const done = Promise.resolve(running.get(copy.key)).then(() => exchangeNow(copy, cloud))
  running.set(copy.key, quietly(done))
  return done
}

async function exchangeNow(copy: LocalCopy, cloud: CloudSide): Promise<Exchange> {
  const stored = await getBridge()?.exchangedTexts?.get?.(copy.key)
  const last = stored?.cloudId === copy.cloudId ? stored : undefined
  const found = await copy.read()
  if (found === null) throw new Error("The document could not be read.")
  // A file may keep its line ends until something is written into it.
  const local = withUnixLineEnds(found)
  const theirs = cloud.text()
  const isLast = async (text: string) => last !== undefined && last.text === (await markOf(copy, text))
  const [isLocalLast, isCloudLast] = await Promise.all([isLast(local), isLast(theirs)])

  let text: string
  if (local === theirs || isLocalLast || copy.isReadOnly) text = theirs
  else if (isCloudLast) text = local
  else if (last && !copy.isFile) text = mergeTexts(last.text, theirs, local)
  else text = await copy.keepBoth(local, theirs)

  const hasNewFacts = last ? last.facts !== copy.facts : text !== local
  const isWritten = text !== local || hasNewFacts
  if (isWritten) await copy.write(text, hasNewFacts, found)
  if (!isCloudLast || hasNewFacts || last?.updatedAt !== copy.updatedAt) await noteExchanged(copy, theirs)
  // An empty file is more likely one that is being written.
  if (cloud.give && text !== theirs && text !== "") {
    await cloud.give(text, theirs)
    await noteExchanged(copy, text)
  }
  if (copy.isReadOnly && text !== local && !isLocalLast) return "reverted"
  return isWritten ? "written" : "unchanged"
}

/** For a copy and a cloud document of which one has just been made from the other. */
export async function noteExchanged(copy: LocalCopy, text: string): Promise<void> {
  const { key, cloudId, facts, updatedAt } = copy
  changesSeen.set(key, { cloudId, updatedAt })
  await getBridge()?.exchangedTexts?.put?.(key, { cloudId, facts, updatedAt, text: await markOf(copy, text) })
}

/** Beside the texts on the disk, which may be big. */
const changesSeen = new Map<string, Pick<LocalCopy, "cloudId" | "updatedAt">>()

/** The `updatedAt` with which the copy and the cloud document last exchanged their texts. */
export async function lastChangeSeen(key: string, cloudId: string): Promise<string | undefined> {
  const seen = await lastExchange(key)
  return seen?.cloudId === cloudId ? seen.updatedAt : undefined
}

/** The cloud document with which the copy last exchanged its text. */
export const lastCloudId = async (key: string): Promise<string | undefined> => (await lastExchange(key))?.cloudId

async function lastExchange(key: string): Promise<Pick<LocalCopy, "cloudId" | "updatedAt"> | undefined> {
  const seen = changesSeen.get(key) ?? (await getBridge()?.exchangedTexts?.get?.(key))
  if (seen) changesSeen.set(key, { cloudId: seen.cloudId, updatedAt: seen.updatedAt })
  return seen ?? undefined
}

/** Nothing of a deleted document or note stays behind. */
export async function forgetExchanged(key: string): Promise<void> {
  changesSeen.delete(key)
  await quietly(getBridge()?.exchangedTexts?.drop?.(key))
}

async function markOf({ isFile }: LocalCopy, text: string): Promise<string> {
  if (!isFile) return withUnixLineEnds(text)
  return bytesToBase64(new Uint8Array(await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text))))
}

let lastVisit: Promise<unknown> = Promise.resolve()

/** Whatever fetches a cloud text to exchange it takes turns: an answer that an upload has overtaken would undo that. */
export function inCloudTurn<Answer>(visit: () => Promise<Answer>): Promise<Answer> {
  const done = lastVisit.then(visit)
  lastVisit = quietly(done)
  return done
}
