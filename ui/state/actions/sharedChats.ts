import { nanoid } from "nanoid"
import type { HostResult } from "../../../common/records/account.ts"
import type { CloudDocumentInput, ShareRole } from "../../../common/records/cloudDocuments.ts"
import type { ChatGroup } from "../../../common/records/workspace.ts"
import { callServer, hasServerApi } from "../../account/callServer.ts"
import { changeChat } from "../changes.ts"
import { changeProject } from "../placement.ts"
import { answered } from "../quietly.ts"
import { pullSharedChats, sharedChatItems } from "../sharedChats.ts"
import { findSharedChat, sharedDocOf } from "../sharingAccount.ts"
import type { Slice } from "../slice.ts"

export interface SharedChatActions {
  syncSharedChats: () => Promise<void>
  shareChat: (
    chatId: string,
    person: { readonly user_id?: string; readonly email?: string },
    role?: Exclude<ShareRole, "owner">,
  ) => Promise<HostResult>
  /** Where a chat goes that was shared with the user. */
  sharedChatGroup: () => { readonly projectId: string; readonly groupId: string } | null
  /** Publishes the chat before it is shared. */
  ensureSharedChatDoc: (chatId: string) => Promise<HostResult<{ docId: string }>>
  redeemSharedChat: (linkOrCode: string) => Promise<HostResult<{ title: string; chatId?: string }>>
}

let pulling: Promise<void> | undefined

export const sharedChatActions: Slice<SharedChatActions> = (set, get) => ({
  async syncSharedChats() {
    // A shared chat that is not here yet would be made a second time.
    if (!hasServerApi() || get().comingChatIds.length > 0) return
    pulling ??= pullSharedChats(set, get)
      .catch(() => undefined)
      .finally(() => {
        pulling = undefined
      })
    await pulling
  },

  async shareChat(chatId, person, role = "editor") {
    const published = await get().ensureSharedChatDoc(chatId)
    if (!published.ok) return { ok: false, error: published.error || "Could not publish this chat." }
    const shared = await answered(callServer("collabAddShare", published.docId, { ...person, role }).then(() => DONE))
    if (!shared?.ok) return { ok: false, error: shared?.error ?? "" }
    void get().syncSharedChats()
    return DONE
  },

  sharedChatGroup() {
    const { projects, activeProjectId, settings } = get()
    for (const { id: projectId, groups } of projects) {
      const chosen = groups.find(({ id }) => id === settings.sharedChatGroupId)
      if (chosen) return { projectId, groupId: chosen.id }
    }
    const project = projects.find(({ id }) => id === activeProjectId) ?? projects[0]
    if (!project) return null
    const known = project.groups.find(({ name }) => name === "Shared")
    if (known) return { projectId: project.id, groupId: known.id }
    // Another window on this folder may make it at the same moment: as the same one.
    const group: ChatGroup = { kind: "group", id: `shared-${project.id}`, name: "Shared", color: "sky", chatIds: [] }
    set((state) => ({
      projects: changeProject(state.projects, project.id, ({ groups }) => ({ groups: [group, ...groups] })),
    }))
    return { projectId: project.id, groupId: group.id }
  },

  async ensureSharedChatDoc(chatId) {
    const chat = get().chats[chatId]
    if (!chat) return { ok: false, error: "Chat not found." }
    const docId = sharedDocOf(chat, get().account)
    if (docId) return { ok: true, docId }
    if (!hasServerApi()) return { ok: false, error: "Not running in the desktop app." }
    const stored = await answered(
      callServer("upsertCloudDoc", {
        kind: "chat",
        // Under its own id it would be the document from before, with the people who were in it.
        local_id: chat.sharingEnded || chat.sharedDocId ? nanoid(8) : chatId,
        title: chat.title || "Shared chat",
        content: JSON.stringify(sharedChatItems(chat, get().account)),
        doc_kind: "chat",
      } satisfies CloudDocumentInput).then(({ id }) => ({ ok: true, docId: id }) as const),
    )
    if (!stored?.ok) return { ok: false, error: stored?.error ?? "" }
    const sharing = { sharedDocId: stored.docId, sharedRole: "owner", sharedAccountId: get().account?.id }
    set((state) => changeChat(state, chatId, sharing))
    return stored
  },

  async redeemSharedChat(linkOrCode) {
    const code = linkOrCode.trim()
    if (!code) return { ok: false, error: "Paste the link or code first." }
    if (!hasServerApi()) return { ok: false, error: "Not running in the desktop app." }
    const redeemed = await answered(
      callServer("collabRedeemLink", code).then((document) => ({ ok: true, document }) as const),
    )
    if (!redeemed?.ok) return { ok: false, error: redeemed?.error ?? "" }
    const { id, title, doc_kind } = redeemed.document
    if (doc_kind !== "chat") {
      const error = `“${title}” is a document, not a conversation. Open it in Library → Cloud, under “Shared with you”.`
      return { ok: false, error }
    }
    await get().syncSharedChats()
    const chat = findSharedChat(get(), id)
    if (!chat) return { ok: true, title }
    get().selectChat(chat.id)
    return { ok: true, title, chatId: chat.id }
  },
})

const DONE = { ok: true } as const
