import { randomUUID } from "node:crypto"
import { setTimeout as wait } from "node:timers/promises"
import type { RequestHandler, RequestName } from "../../common/bridge.ts"
import type { Host } from "../host.ts"
import type { PageRef } from "../shell/shell.ts"
import { type Followers, listenToFollowers } from "./followers.ts"
import { joinLeader, LeaderGone, type LeaderLink } from "./leaderLink.ts"
import { lockFile } from "./lockFile.ts"

/** A page of any instance. */
export interface SharedPage extends PageRef {
  readonly id: string
}

type AnswerFrom<Name extends RequestName> = (
  from: SharedPage,
  ...args: Parameters<RequestHandler<Name>>
) => ReturnType<RequestHandler<Name>>

/**
 * The host of all instances that work on one user-data folder. The one that leads answers for each of them, and what it
 * pushes reaches all of their windows. So there is one owner of what runs without the user, and of its files.
 */
export interface SharedHost extends Host {
  handleFrom<Name extends RequestName>(name: Name, answer: AnswerFrom<Name>): void
  /** What a page offers for as long as it lives. The last it has said is told again to each instance that takes over. */
  handleOffer<Name extends RequestName>(name: Name, answer: AnswerFrom<Name>): void
  /** Begins once this instance leads, and answers how to stop. */
  onLead(start: () => () => unknown): void
}

type AnyAnswer = (from: SharedPage, ...args: unknown[]) => unknown

/** How soon another instance takes over. */
const RETRY_MS = 250

const sharedHosts = new WeakMap<Host, SharedHost>()

export function sharedHostOf(host: Host): SharedHost {
  const shared = sharedHosts.get(host) ?? createSharedHost(host)
  sharedHosts.set(host, shared)
  return shared
}

function createSharedHost(host: Host): SharedHost {
  const placeFile = () => host.dataFile("instances.json")
  const answers = new Map<string, AnyAnswer>()
  const duties: (() => () => unknown)[] = []
  const offers = new Set<() => Promise<unknown>>()
  const pages = createPages((page) => link?.losePage(page.id))
  let stops: readonly (() => unknown)[] = []
  let followers: Followers | undefined
  let unlock: (() => void) | undefined
  /** To the instance that leads; null when it is this one. */
  let leader: Promise<LeaderLink | null> | undefined
  let link: LeaderLink | undefined
  let leads = false
  let hasQuit = false

  // ---- who leads ----

  const findLeader = () => (leader ??= settle())

  async function settle(): Promise<LeaderLink | null> {
    while (!hasQuit) {
      if (takeLead()) return null
      const found = await joinLeader({ file: placeFile(), onPush, onEnd: replaceLeader })
      if (found) {
        link = found
        makeOffers()
        return found
      }
      await wait(RETRY_MS, undefined, { ref: false })
    }
    return new Promise(() => {}) // nobody is left who waits for it
  }

  function replaceLeader(): void {
    link = undefined
    leader = undefined
    if (!hasQuit) void findLeader()
  }

  function makeOffers(): void {
    for (const offer of offers) offer().catch(() => {}) // the page has had its answer
  }

  function takeLead(): boolean {
    try {
      const lock = lockFile(host.dataFile("instances.lock"))
      if (!lock) return false
      unlock = lock
    } catch (error) {
      console.error("The user-data folder cannot be locked, so this instance works as if it were alone:", error)
    }
    leads = true
    makeOffers()
    stops = duties.map(begun)
    followers = listenToFollowers({
      file: placeFile(),
      answer: (name, args, from) => answerOf(name)(from, ...args),
      onPush,
    })
    return true
  }

  async function quit(): Promise<void> {
    hasQuit = true
    await Promise.allSettled(stops.map(async (stop) => stop()))
    followers?.end()
    link?.end()
    unlock?.()
  }

  // ---- what is asked and told ----

  function answerOf(name: string): AnyAnswer {
    const answer = answers.get(name)
    if (!answer) throw new Error(`No instance answers "${name}".`)
    return answer
  }

  async function ask(name: string, from: SharedPage, args: readonly unknown[]): Promise<unknown> {
    for (;;) {
      const found = leads ? null : await findLeader()
      if (!found) return answerOf(name)(from, ...args)
      try {
        const answer = found.ask(name, args, from.id)
        // It may have gone while there was nobody to tell.
        if (from.gone) found.losePage(from.id)
        return await answer
      } catch (error) {
        if (!(error instanceof LeaderGone)) throw error
      }
    }
  }

  function onPush(channel: string, values: readonly unknown[], pageId?: string): void {
    if (pageId) pages.find(pageId)?.push(channel, ...values)
    else host.shell.bridge.push(channel, ...values)
  }

  // What a page sends has the types of the member that it called; see common/bridge.ts.
  type AnyHandle = (name: string, answer: (from: PageRef, ...args: unknown[]) => unknown) => void
  const handleFrom = host.handleFrom as AnyHandle

  function answerAll(name: string, answer: AnyAnswer): void {
    answers.set(name, answer)
    handleFrom(name, (from, ...args) => ask(name, pages.shared(from), args))
  }

  host.onReady(findLeader)
  host.onQuit(quit)
  return {
    ...host,
    handle: (name, answer) => answerAll(name, (_, ...args) => (answer as (...args: unknown[]) => unknown)(...args)),
    handleFrom: (name, answer) => answerAll(name, answer as AnyAnswer),
    handleOffer(name, answer) {
      answers.set(name, answer as AnyAnswer)
      const ofPages = new WeakMap<PageRef, () => Promise<unknown>>()
      handleFrom(name, (from, ...args) => {
        const offer = () => ask(name, pages.shared(from), args)
        const before = ofPages.get(from)
        if (before) offers.delete(before)
        else from.onGone(() => offers.delete(ofPages.get(from)!))
        ofPages.set(from, offer)
        offers.add(offer)
        return offer()
      })
    },
    push(name, ...values) {
      host.push(name, ...values)
      followers?.push(name, values)
      link?.push(name, values)
    },
    onLead: (start) => void duties.push(start),
  }
}

function begun(start: () => () => unknown): () => unknown {
  try {
    return start()
  } catch (error) {
    console.error(error)
    return () => {}
  }
}

/** The pages of this instance, by the names that the leader knows. */
function createPages(onGone: (page: SharedPage) => void) {
  const shared = new Map<PageRef, SharedPage>()

  function share(from: PageRef): SharedPage {
    const page: SharedPage = {
      id: randomUUID(),
      get gone() {
        return from.gone
      },
      push: from.push,
      onGone: from.onGone,
    }
    shared.set(from, page)
    from.onGone(() => {
      shared.delete(from)
      onGone(page)
    })
    return page
  }

  return {
    shared: (from: PageRef) => shared.get(from) ?? share(from),
    find: (id: string) => [...shared.values()].find((page) => page.id === id),
  }
}
