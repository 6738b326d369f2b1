import { nanoid } from "nanoid"
import type {
  CloudDocumentInput,
  CollabDocument,
  DocShareList,
  DocumentShare,
  ShareLink,
} from "../../../common/records/cloudDocuments.ts"
import type { CollabPresence, CollabUpdate, FullCollabVersion } from "../../../common/records/coediting.ts"
import { ServerCallError } from "../callServer.ts"
import { isoTime } from "./isoTime.ts"
import { colleagues, demoUser } from "./people.ts"
import { sampleChatLog, sampleMemo } from "./sharedSamples.ts"

const SITE_ADDRESS = "https://pelmora.example"
const PRESENCE_MS = 15_000
const DAY_MS = 24 * 60 * 60_000

/** All that the imitation keeps of one document. It is changed in place, as a server's tables are. */
export interface KeptDocument {
  document: Omit<CollabDocument, "share_count" | "has_link" | "active_editors"> & { readonly content: string }
  shares: DocumentShare[]
  link: ShareLink
  /** The co-editing state that the updates above `seq` follow. */
  state: { readonly b64: string; readonly seq: number } | null
  readonly updates: CollabUpdate[]
  /** By client id. */
  readonly presence: Map<string, { readonly email: string; readonly state: CollabPresence; readonly at: number }>
  /** Newest first. */
  readonly versions: FullCollabVersion[]
}

const noLink: ShareLink = { enabled: false, code: null, url: null, role: "viewer", created_at: null }
const kept = new Map<string, KeptDocument>()

function keep(fields: CloudDocumentInput & Partial<KeptDocument["document"]>, at = Date.now()): KeptDocument {
  const times = { created_at: isoTime(at), updated_at: isoTime(at) }
  const own = { id: `doc_${nanoid(8)}`, description: "", meta_json: null, owner: demoUser, my_role: "owner" } as const
  const document = { ...own, ...times, ...fields }
  const made = { document, shares: [], link: noLink, state: null, updates: [], presence: new Map(), versions: [] }
  kept.set(document.id, made)
  return made
}

const yesterday = Date.now() - DAY_MS
const sharedDocument = keep(
  {
    id: "demo-shared-doc",
    kind: "library",
    local_id: "local-demo",
    doc_kind: "markdown",
    title: "Series B diligence — open questions",
    content: sampleMemo,
  },
  yesterday,
)
sharedDocument.shares.push({ ...colleagues[0], role: "editor", created_at: isoTime(yesterday) })
const sharedChat = keep(
  {
    id: "demo-shared-chat",
    kind: "chat",
    local_id: "local-demo-chat",
    doc_kind: "chat",
    title: "IC memo — retention discrepancy",
    content: sampleChatLog(yesterday),
    owner: colleagues[0],
    my_role: "editor",
  },
  yesterday,
)
sharedChat.shares.push({ ...demoUser, role: "editor", created_at: isoTime(yesterday) })
// For whoever plays a second person from the browser's console.
Object.assign(globalThis, { __pmrCollabDemo: sharedDocument })

export function openDocument(id: string): KeptDocument {
  const found = kept.get(id)
  if (!found) throw new ServerCallError("This document is no longer available.", 404)
  return found
}

export const presentAt = ({ presence }: KeptDocument) =>
  [...presence].filter(([, { at }]) => Date.now() - at < PRESENCE_MS)

export function setContent(entry: KeptDocument, content: string): void {
  if (content !== entry.document.content) entry.document = { ...entry.document, content, updated_at: isoTime() }
}

function recordOf(entry: KeptDocument): CollabDocument {
  const present = presentAt(entry).map(([, { email }]) => email)
  return {
    ...entry.document,
    share_count: entry.shares.length,
    has_link: entry.link.enabled,
    content_chars: entry.document.content.length,
    collab_ready: entry.state !== null,
    active_editors: colleagues.filter(({ email }) => present.includes(email)),
  }
}

/** Newest first. */
function listed(isWanted: (document: CollabDocument) => boolean): { readonly documents: readonly CollabDocument[] } {
  const showsSamples = new URLSearchParams(location.search).has("collab-demo")
  const entries = [...kept.values()].filter((entry) => showsSamples || ![sharedDocument, sharedChat].includes(entry))
  const records = entries.map(recordOf).filter(isWanted).reverse()
  return { documents: records.map(({ content: _, ...record }) => record) }
}

const isOwn = ({ my_role }: CollabDocument) => my_role === "owner"
const isChat = ({ kind }: CollabDocument) => kind === "chat"

export const documentMethods = {
  listCloudDocs: (kind?: string) => listed((document) => isOwn(document) && (!kind || document.kind === kind)),
  getCloudDoc: (id: string) => recordOf(openDocument(id)),
  upsertCloudDoc(input: CloudDocumentInput) {
    const isSame = ({ document }: KeptDocument) => document.kind === input.kind && document.local_id === input.local_id
    const known = [...kept.values()].find(isSame)
    if (known) known.document = { ...known.document, ...input, updated_at: isoTime() }
    return recordOf(known ?? keep(input))
  },
  deleteCloudDoc: (id: string) => void kept.delete(id),
  appForDoc: () => null,
  // There is no other computer on which something could have changed.
  cloudChanges: () => ({ documents: [], server_time: isoTime() }),

  collabMyDocs: () => listed((document) => isOwn(document) && !isChat(document)),
  collabSharedWithMe: () => listed((document) => !isOwn(document) && !isChat(document)),
  collabChats: () => listed(isChat),
  collabGetDoc: (id: string) => recordOf(openDocument(id)),
  collabPeople: (search = "") => ({
    people: colleagues.filter(({ name, email }) => `${name} ${email}`.toLowerCase().includes(search.toLowerCase())),
  }),

  collabListShares(id: string): DocShareList {
    const { document, shares, link } = openDocument(id)
    const can_manage = document.my_role === "owner"
    return { owner: document.owner, shares, can_manage, link: can_manage ? link : null }
  },
  collabAddShare(id: string, { user_id, email, role }: Partial<DocumentShare> & Pick<DocumentShare, "role">) {
    const entry = openDocument(id)
    const person = colleagues.find((colleague) => colleague.user_id === user_id || colleague.email === email)
    if (!person) throw new ServerCallError("You can share only with your friends and teammates.", 403)
    const share = { ...person, role, created_at: isoTime() }
    entry.shares = [...entry.shares.filter((other) => other.user_id !== person.user_id), share]
    return share
  },
  collabRemoveShare(id: string, userId: string) {
    const entry = openDocument(id)
    entry.shares = entry.shares.filter(({ user_id }) => user_id !== userId)
    if (userId === demoUser.user_id) kept.delete(id)
  },

  collabSetShareLink(id: string, role: ShareLink["role"] = "viewer", rotate = false): ShareLink {
    const entry = openDocument(id)
    const code = (!rotate && entry.link.code) || nanoid(12)
    entry.link = { enabled: true, code, url: `${SITE_ADDRESS}/d/${code}`, role, created_at: isoTime() }
    return entry.link
  },
  collabDisableShareLink(id: string) {
    openDocument(id).link = noLink
  },
  collabRedeemLink(codeOrLink: string) {
    const entry = [...kept.values()].find(({ link }) => link.code === codeOrLink.trim().split("/").at(-1))
    if (!entry) throw new ServerCallError("That link is not valid or has been turned off.", 404)
    return recordOf(entry)
  },
}
