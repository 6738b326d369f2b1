import { nanoid } from "nanoid"
import type { Account } from "../../common/records/account.ts"
import type { Chat, ChatMessage } from "../../common/records/chat.ts"
import type { CollabDocument, SharedChatItem } from "../../common/records/cloudDocuments.ts"
import { callServer } from "../account/callServer.ts"
import { changeChat } from "./changes.ts"
import { messageText, parseSharedChatMessages, sharedChatAuthors } from "./chatText.ts"
import { withNewChat } from "./newChat.ts"
import { isOwnCopyOf, ownIdOf, separateChat } from "./ownCopy.ts"
import { emptyProject, WORKSPACE } from "./placement.ts"
import { quietly, wait } from "./quietly.ts"
import { receivedMessage, sharedMessage, withOwnParts } from "./sharedMessage.ts"
import { findSharedChat, sharedDocOf, sharingEnded } from "./sharingAccount.ts"
import type { GetState, SetState } from "./slice.ts"
import { noteDeletedChat } from "./sync/cursor.ts"
import { isSyncableChat } from "./sync/payload.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** Makes a chat here for each one that somebody shared with the user, and keeps the roles of known ones. */
export async function pullSharedChats(set: SetState, get: GetState): Promise<void> {
  // The user's own chats come first: one that is shared and not here yet would be made a second time.
  await get().syncMyChats()
  const accountId = get().account?.id
  const { documents = [] } = await callServer("collabChats")
  if (!accountId || get().account?.id !== accountId) return
  // The user's other computers are to know of a deletion before they lose their access by it.
  if (get().ui.deletedSharedDocIds.length > 0) await get().syncMyChats()
  for (const entry of get().ui.deletedSharedDocIds) await quietly(endSharing(get, entry, accountId, documents))
  for (const document of documents) {
    if (get().account?.id !== accountId) return
    if (isDeleted(get, document.id)) continue
    const known = findSharedChat(get(), document.id)
    if (known) set((state) => changeChat(state, known.id, sharingFields(document, accountId)))
    else await takeSharedChat(set, get, document, accountId)
  }
}

const TOLD_WITHIN_MS = 10_000

/** By the user, in another window on this folder, which is about to tell of the chat itself. */
const isJustShared = ({ my_role, created_at }: CollabDocument) =>
  my_role === "owner" && Math.abs(Date.now() - Date.parse(created_at)) < TOLD_WITHIN_MS

/** Before chats are deleted: what the server keeps of them would bring them back. */
export function noteDeletedChats(get: GetState, chats: readonly Chat[]): void {
  const { ui, account, patchUI, syncSharedChats } = get()
  for (const chat of chats) noteDeletedChat(chat, Date.now(), sharedDocOf(chat, account) !== undefined)
  const docIds = chats.flatMap((chat) => sharedDocOf(chat, account) ?? [])
  if (docIds.length === 0) return
  const entries = docIds.map((id) => (account ? `${account.id}/${id}` : id))
  patchUI({ deletedSharedDocIds: [...ui.deletedSharedDocIds, ...entries] })
  void syncSharedChats()
}

const isDeleted = (get: GetState, docId: string) =>
  get().ui.deletedSharedDocIds.some((entry) => entry === docId || entry === `${get().account?.id}/${docId}`)

/** Its owner deletes it, everybody else leaves it. Only the account that has deleted it can do either. */
async function endSharing(
  get: GetState,
  entry: string,
  accountId: string,
  listed: readonly CollabDocument[],
): Promise<void> {
  const [docId = "", deletedBy = accountId] = entry.split("/").toReversed()
  if (deletedBy !== accountId) return
  const role = listed.find(({ id }) => id === docId)?.my_role
  if (role === "owner") await callServer("deleteCloudDoc", docId)
  else if (role) await callServer("collabRemoveShare", docId, accountId)
  get().patchUI({ deletedSharedDocIds: get().ui.deletedSharedDocIds.filter((other) => other !== entry) })
}

const SYNC_PATIENCE_MS = 5_000

/**
 * The chat goes on as the user's own, so that nothing written from now on is published when it is shared again. But one
 * that the user has deleted on another computer goes away here too.
 */
export async function noteLostAccess(set: SetState, get: GetState, chatId: string, docId: string): Promise<void> {
  const accountId = get().account?.id
  // A run that is on its way may have asked too early.
  const synced = get()
    .syncMyChats()
    .then(() => get().syncMyChats())
  await Promise.race([synced, wait(SYNC_PATIENCE_MS)])
  const chat = get().chats[chatId]
  if (chat?.sharedDocId !== docId || get().account?.id !== accountId) return
  set((state) => changeChat(state, chatId, sharingEnded))
  const text = `Your access to “${chat.title}” has ended. This is your own copy now: nobody else gets what you write in it.`
  get().pushToast({ kind: "warn", text })
  void untilAnswered(get, chatId).then(() => {
    if (get().chats[chatId]?.sharingEnded) separateChat(set, get, chatId)
  })
}

const ANSWER_POLL_MS = 250

/** An answer is written under the id that its chat had when it began. */
async function untilAnswered(get: GetState, chatId: string): Promise<void> {
  while (get().streaming[chatId]) await wait(ANSWER_POLL_MS)
}

/**
 * One that is not known here as shared. The user may have shared it on another computer, and gone on in it here before
 * that was known: then what was written here stays out of the document.
 */
async function takeSharedChat(
  set: SetState,
  get: GetState,
  document: CollabDocument,
  accountId: string,
): Promise<void> {
  // Without its content the chat would stay empty for good. The next pull tries again.
  const whole = await quietly(callServer("collabGetDoc", document.id))
  if (typeof whole?.content !== "string" || findSharedChat(get(), document.id)) return
  if (isDeleted(get, document.id) || get().account?.id !== accountId) return
  const { content } = whole
  const shared = {
    messages: parseSharedChatMessages(content).map(receivedMessage),
    sharedAuthors: sharedChatAuthors(content),
    ...sharingFields(document, accountId),
  }
  const own = ownChatOf(get(), document)
  // Here, or in another window on this folder.
  if (own && (get().streaming[own.id] || own.messages.some(({ streaming }) => streaming))) return
  if (own && !get().queued[own.id]?.length && holdsAll(shared.messages, own)) {
    const messages = withLocalParts(shared.messages, own)
    set((state) => changeChat(state, own.id, { ...shared, messages, sharingEnded: undefined }))
    return
  }
  if (isJustShared(document)) return
  if (own) {
    const isNew = !get().chats[ownIdOf(get(), own.id)]
    separateChat(set, get, own.id)
    const text = `“${own.title}” is shared now. What you wrote here before that is in a copy of your own.`
    if (isNew) get().pushToast({ kind: "info", text })
  }
  addSharedChat(set, get, document, shared)
}

function ownChatOf({ chats }: WorkspaceState, { my_role, local_id }: CollabDocument): Chat | undefined {
  const own = my_role === "owner" && local_id ? chats[local_id] : undefined
  return isSyncableChat(own) ? own : undefined
}

/** Whether the chat says nothing that is not in the document. */
function holdsAll(shared: readonly ChatMessage[], own: Chat): boolean {
  const texts = new Map(shared.map((message) => [message.id, messageText(message)]))
  return own.messages.every(
    (message) => message.protocol || texts.get(message.id)?.startsWith(messageText(sharedMessage(message))),
  )
}

function withLocalParts(shared: readonly ChatMessage[], own: Chat): readonly ChatMessage[] {
  const byId = new Map(own.messages.map((message) => [message.id, message]))
  return shared.map((message) => withOwnParts(message, byId.get(message.id)))
}

function sharingFields(document: CollabDocument, sharedAccountId: string) {
  const { id: sharedDocId, my_role: sharedRole } = document
  return { sharedDocId, sharedRole, sharedOwner: ownerName(document), sharedAccountId }
}

/** A chat that comes back after its private copy has been separated works as the user had set it. */
const settingsOf = (chat: Chat): Partial<Chat> => {
  const { model, effort, engine, claudeModel, claudeEffort, fastMode } = chat
  const { permissionMode, prePlanPermissionMode, memoryVaultIds, activeConnectors, folder, cliAddDirs } = chat
  const { playbookId, playbookFiles, templateIds, cliPersona, cliPlanMode } = chat
  return {
    ...{ model, effort, engine, claudeModel, claudeEffort, fastMode },
    ...{ permissionMode, prePlanPermissionMode, memoryVaultIds, activeConnectors, folder, cliAddDirs },
    ...{ playbookId, playbookFiles, templateIds, cliPersona, cliPlanMode },
  }
}

function addSharedChat(set: SetState, get: GetState, document: CollabDocument, shared: Partial<Chat>): void {
  const chatId = idHere(document, get().chats)
  if (get().projects.length === 0) set({ projects: [emptyProject(chatId, WORKSPACE)] })
  const copy = Object.values(get().chats).find(({ id }) => isOwnCopyOf(id, chatId))
  const place = get().sharedChatGroup()
  const fresh = {
    chatId,
    newProjectId: nanoid(8),
    now: Date.parse(document.updated_at) || Date.now(),
  }
  set((state) => {
    const options = { title: document.title, groupId: place?.groupId ?? null, inBackground: true }
    const added = withNewChat(state, fresh, place?.projectId, options)
    const fields: Partial<Chat> = { ...(copy && settingsOf(copy)), ...shared, titleSetByUser: true }
    return { ...added, ...changeChat(added, fresh.chatId, fields) }
  })
  get().logEvent("chat_created", `Created chat "${document.title}"`, fresh.chatId)
  // It is the user's own, from another computer.
  if (document.my_role === "owner") return
  const text = `${ownerName(document)} shared a chat with you: “${document.title}”`
  get().pushToast({ kind: "success", text })
}

/** Another window on this folder may bring the chat at the same moment, or the sync of the user's own chats: as the same one. */
function idHere({ id, my_role, local_id }: CollabDocument, chats: Readonly<Record<string, Chat>>): string {
  const names = [...(my_role === "owner" && local_id ? [local_id] : []), id, `${id}-again`]
  return names.find((name) => SAFE_ID.test(name) && !chats[name]) ?? nanoid(8)
}

/** It names files. */
const SAFE_ID = /^[\w-]{1,64}$/

function ownerName({ owner }: CollabDocument): string {
  return owner.name || owner.email
}

/** The messages of a chat in the form in which its document keeps them. */
export function sharedChatItems(chat: Chat, account: Account | null): readonly SharedChatItem[] {
  return chat.messages.map((message) => ({
    id: message.id,
    role: message.role,
    authorId: account?.id ?? null,
    authorName: account?.displayName || account?.email || "me",
    authorEmail: account?.email ?? "",
    json: JSON.stringify(sharedMessage(message)),
    at: message.createdAt,
  }))
}
