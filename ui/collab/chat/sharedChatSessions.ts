import type { Chat } from "../../../common/records/chat.ts"
import { isGone, ServerCallError } from "../../account/callServer.ts"
import { changeChat } from "../../state/changes.ts"
import { wait } from "../../state/quietly.ts"
import { noteLostAccess } from "../../state/sharedChats.ts"
import { useAppStore } from "../../state/store.ts"
import { isGrowingHere } from "../../state/turnDrivers.ts"
import type { CollabPeer } from "../session/presence.ts"
import type { SharedChatLog } from "./sharedChatLog.ts"

const SHARED_CHAT_POLL_MS = 400
const SHARED_CHAT_TYPING_MS = 2_500
const RETRY_MS = 2_000

export type ShowPeers = (peers: readonly CollabPeer[]) => void

/** The shared chats that are on screen, still answer, or have not reached the server yet. */
const sharedChatSessions = new Map<string, SharedChatSessionEntry>()

/** Keeps a shared chat in step with everybody else's while it is shown. Answers how to end that. */
export function acquireSharedChatSession(chatId: string, docId: string, showPeers: ShowPeers): () => void {
  const known = sharedChatSessions.get(chatId)
  const isLive = known?.docId === docId && known.isOfThisAccount()
  const live = isLive ? known : new SharedChatSessionEntry(chatId, docId)
  sharedChatSessions.set(chatId, live)
  return live.addView(showPeers)
}

export function noteSharedChatTyping(chatId: string): void {
  sharedChatSessions.get(chatId)?.setTyping(true)
}

export function clearSharedChatTyping(chatId: string): void {
  sharedChatSessions.get(chatId)?.setTyping(false)
}

/** One shared chat, in however many panes it is shown. */
class SharedChatSessionEntry {
  readonly docId: string
  readonly #chatId: string
  readonly #accountId = useAppStore.getState().account?.id
  readonly #views = new Set<ShowPeers>()
  readonly #timer: ReturnType<typeof setInterval>
  #log: SharedChatLog | null = null
  #peers: readonly CollabPeer[] = []
  #typingTimer: ReturnType<typeof setTimeout> | undefined
  /** The messages as they were last merged. Undefined: the log has changed since. */
  #merged: unknown
  #isOver = false

  constructor(chatId: string, docId: string) {
    this.#chatId = chatId
    this.docId = docId
    this.#timer = setInterval(() => this.#tick(), SHARED_CHAT_POLL_MS)
    void this.#open()
  }

  /** Another one sees, or writes, something else in the chat. */
  isOfThisAccount(): boolean {
    return useAppStore.getState().account?.id === this.#accountId
  }

  addView(showPeers: ShowPeers): () => void {
    this.#views.add(showPeers)
    showPeers(this.#peers)
    return () => this.#views.delete(showPeers)
  }

  setTyping(on: boolean): void {
    clearTimeout(this.#typingTimer)
    this.#log?.setTyping(on)
    if (on) this.#typingTimer = setTimeout(() => this.#log?.setTyping(false), SHARED_CHAT_TYPING_MS)
  }

  async #open(): Promise<void> {
    const { account } = useAppStore.getState()
    const email = account?.email ?? ""
    const me = {
      email,
      name: account?.displayName || email || "me",
      avatarUrl: account?.avatarUrl ?? null,
      userId: account?.id ?? null,
    }
    const { SharedChatLog } = await import("./sharedChatLog.ts")
    const loseAccess = async () => {
      // To whoever is signed in by now the server says the same, and the first one still has access.
      if (!this.isOfThisAccount()) return this.#end()
      await noteLostAccess(useAppStore.setState, useAppStore.getState, this.#chatId, this.docId)
      await this.#end()
      SharedChatLog.forgetUnsent(this.docId, me)
    }
    while (!this.#isOver) {
      try {
        const log = await SharedChatLog.open(this.docId, me)
        if (this.#isOver) return void log.close()
        log.onChange = () => {
          this.#merged = undefined
        }
        log.onPeers = (peers) => this.#showPeers(peers)
        log.onAccessEnded = () => void loseAccess()
        this.#log = log
        return
      } catch (error) {
        if (isGone(error)) return loseAccess()
        // A server that could not be reached may be back soon; one that has refused will refuse again.
        if (!(error instanceof ServerCallError) || error.status !== undefined) return void this.#end()
        await wait(RETRY_MS)
      }
    }
  }

  #tick(): void {
    const { chats, streaming } = useAppStore.getState()
    const isAnswering = streaming[this.#chatId] === true
    const chat = chats[this.#chatId]
    if (!this.isOfThisAccount() || (chat && chat.sharedDocId !== this.docId)) return void this.#end()
    // Of a long answer the log may hold less than the chat, also when nothing is added just now.
    if (chat && (isAnswering || chat.messages !== this.#merged)) this.#merge(chat)
    // An answer goes on when its chat is no longer shown, and the others wait for its end. What was written without the
    // server is not in the log before there is one.
    if (this.#views.size === 0 && !isAnswering && this.#log) void this.#end()
  }

  #merge(chat: Chat): void {
    if (!this.#log) return
    const messages = this.#log.merge(chat.messages, isGrowingHere)
    this.#merged = messages
    if (messages === chat.messages) return
    const sharedAuthors = this.#log.authors()
    useAppStore.setState((state) => changeChat(state, this.#chatId, { messages, sharedAuthors }))
  }

  async #end(): Promise<void> {
    this.#isOver = true
    clearInterval(this.#timer)
    clearTimeout(this.#typingTimer)
    if (sharedChatSessions.get(this.#chatId) === this) sharedChatSessions.delete(this.#chatId)
    await this.#log?.close()
  }

  /** The list comes with every exchange, and is mostly the same. */
  #showPeers(peers: readonly CollabPeer[]): void {
    if (JSON.stringify(peers) === JSON.stringify(this.#peers)) return
    this.#peers = peers
    for (const show of this.#views) show(peers)
  }
}
