import * as Y from "yjs"
import { isRecord, listOf, parseJson, textOf } from "../../../common/json.ts"
import type { ChatMessage, MessageAuthor } from "../../../common/records/chat.ts"
import type { SharedChatItem } from "../../../common/records/cloudDocuments.ts"
import { SHARED_CHAT_ARRAY } from "../../../common/sharedText.ts"
import { messageText, parseSharedChatMessage } from "../../state/chatText.ts"
import { receivedMessage, sharedMessage, withOwnParts } from "../../state/sharedMessage.ts"
import { CoEditSession, type SessionUser } from "../session/coEditSession.ts"
import type { CollabPeer } from "../session/presence.ts"
import { UnsentEdits } from "../session/unsentEdits.ts"

type Item = Y.Map<unknown>

/** How a message stood when the chat here and the log last agreed on it. */
interface Agreed {
  readonly item: Item
  readonly json: string
  readonly message: ChatMessage
  readonly at: number
}

/** A long answer is written into the log again while it grows, so often that this is not exceeded. */
const MAX_CHARS_PER_MS = 100

const itemsOf = (doc: Y.Doc): Y.Array<unknown> => doc.getArray(SHARED_CHAT_ARRAY)

/**
 * The messages of a shared chat as all who are in it see them: a list that only grows, in which each message belongs to
 * who put it there. The chat of this computer is merged with it again and again.
 */
export class SharedChatLog {
  /** After every change of the log, also by `merge`. */
  onChange: () => void = () => {}
  onPeers: (peers: readonly CollabPeer[]) => void = () => {}
  /** The user is no longer in the chat, or its owner has deleted it. */
  onAccessEnded: () => void = () => {}

  readonly #session: CoEditSession
  readonly #items: Y.Array<unknown>
  readonly #me: MessageAuthor
  readonly #agreed = new Map<string, Agreed>()

  static async open(docId: string, me: SessionUser): Promise<SharedChatLog> {
    const mirror = (doc: Y.Doc) => JSON.stringify(itemsOf(doc).toJSON())
    return new SharedChatLog(await CoEditSession.open(docId, me, { mirror, seed: seedItems }), me)
  }

  /** What could not be delivered to a chat is not to appear there when the user is let in again. */
  static forgetUnsent(docId: string, { email }: SessionUser): void {
    new UnsentEdits(docId, email).forget()
  }

  private constructor(session: CoEditSession, { name, email, userId = null }: SessionUser) {
    this.#session = session
    this.#me = { name, email, id: userId }
    this.#items = itemsOf(session.doc)
    this.#items.observeDeep(() => this.onChange())
    session.onPeers = (peers) => this.onPeers(peers)
    session.onError = () => session.hasLostAccess && this.onAccessEnded()
  }

  authors(): Readonly<Record<string, MessageAuthor>> {
    return Object.fromEntries([...this.#itemsById()].map(([id, item]) => [id, authorOf(item)]))
  }

  /**
   * Puts into the log what it lacks of these messages, and answers the messages of all. The very same list means that
   * nothing is new. An answer that grows, but not here, is the work of another window on this folder.
   */
  merge(
    local: readonly ChatMessage[],
    isGrowing: (message: ChatMessage) => boolean = ({ streaming }) => streaming === true,
  ): readonly ChatMessage[] {
    const localById = new Map(local.map((message) => [message.id, message]))
    this.#session.doc.transact(() => {
      const items = this.#itemsById()
      for (const [id, message] of localById) {
        const item = items.get(id)
        if (!item) this.#append(message)
        else if ((!message.streaming || isGrowing(message)) && this.#isNewer(message, item)) this.#write(message, item)
      }
    })
    const merged = [...this.#itemsById()].flatMap(
      ([id, item]) => this.#read(id, item, localById.get(id), isGrowing) ?? [],
    )
    return merged.length === local.length && merged.every((message, index) => message === local[index]) ? local : merged
  }

  setTyping(on: boolean): void {
    this.#session.setTyping(on)
  }

  close(): Promise<void> {
    return this.#session.close()
  }

  /** In the order of the log. Two computers may have put the same message there at once: then the first one counts. */
  #itemsById(): ReadonlyMap<string, Item> {
    const items = new Map<string, Item>()
    for (const item of this.#items) {
      const id = item instanceof Y.Map ? textOf(item.get("id")) : ""
      if (id && !items.has(id)) items.set(id, item as Item)
    }
    return items
  }

  #append(message: ChatMessage): void {
    const json = sharedJson(message)
    const author = this.#me
    const entry: SharedChatItem = {
      id: message.id,
      role: message.role,
      authorId: author.id,
      authorName: author.name,
      authorEmail: author.email,
      json,
      at: message.createdAt || Date.now(),
    }
    const item: Item = new Y.Map(Object.entries(entry))
    this.#items.push([item])
    this.#agree(item, json, message)
  }

  #write(message: ChatMessage, item: Item): void {
    const json = sharedJson(message)
    item.set("json", json)
    this.#agree(item, json, message)
  }

  #agree(item: Item, json: string, message: ChatMessage): ChatMessage {
    this.#agreed.set(message.id, { item, json, message, at: Date.now() })
    return message
  }

  /** Whether this computer has gone on with a message of its own, and not another one of the same person. */
  #isNewer(message: ChatMessage, item: Item): boolean {
    const known = this.#agreed.get(message.id)
    // Another window on this folder may have put the same message there first.
    const agreed = known?.item === item ? known : undefined
    if (agreed?.message === message || !this.#isMine(item)) return false
    const [json, logged] = [sharedJson(message), textOf(item.get("json"))]
    if (json === logged) return false
    if (!agreed) return !isBeginning(message, logged)
    if (sharedJson(agreed.message) === json) return false
    if (!message.streaming) return true
    // Without the server its versions would pile up.
    return !this.#session.hasUnsentEdits && (Date.now() - agreed.at) * MAX_CHARS_PER_MS > json.length
  }

  #isMine(item: Item): boolean {
    return (item.get("authorId") || null) === this.#me.id
  }

  #read(
    id: string,
    item: Item,
    local: ChatMessage | undefined,
    isGrowing: (message: ChatMessage) => boolean,
  ): ChatMessage | undefined {
    // An answer that grows here is ahead of the log.
    if (local && isGrowing(local)) return local
    const json = textOf(item.get("json"))
    const agreed = this.#agreed.get(id)
    if (agreed?.item === item && agreed.json === json) {
      // Another window on this folder knows more of a message than the log, and has brought that meanwhile.
      const isKnown = !local || local === agreed.message || sharedJson(local) !== sharedJson(agreed.message)
      return isKnown ? agreed.message : this.#agree(item, json, local)
    }
    const parsed = parseSharedChatMessage(json)
    if (!parsed || (local?.streaming && parsed.streaming)) return local
    const received = receivedMessage({ ...parsed, id })
    if (!local) return this.#agree(item, json, received)
    if (sharedJson(local) === sharedJson(received)) return this.#agree(item, json, local)
    return this.#agree(item, json, withOwnParts(received, local))
  }
}

function authorOf(item: Item): MessageAuthor {
  return {
    name: textOf(item.get("authorName")),
    email: textOf(item.get("authorEmail")),
    id: textOf(item.get("authorId")) || null,
  }
}

/** A chat that was shared and never opened since then begins with what was stored of it. */
function seedItems(doc: Y.Doc, content: string): void {
  const items = listOf(parseJson(content)).filter(isRecord)
  itemsOf(doc).push(items.map((item) => new Y.Map(Object.entries(item))))
}

const sharedJsons = new WeakMap<ChatMessage, string>()

/** Messages are never changed in place, so each is written out once. */
function sharedJson(message: ChatMessage): string {
  const known = sharedJsons.get(message)
  if (known !== undefined) return known
  const json = JSON.stringify(sharedMessage(message))
  sharedJsons.set(message, json)
  return json
}

/** Whether the log holds the same answer and has got further with it. */
function isBeginning(message: ChatMessage, logged: string): boolean {
  const other = parseSharedChatMessage(logged)
  if (message.role !== "assistant" || !other) return false
  const said = messageText(sharedMessage(message))
  return messageText(sharedMessage(other)).startsWith(said) && sharedJson(message).length < logged.length
}
