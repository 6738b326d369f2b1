/**
 * What the application keeps in its user-data folder for the page: settings and layout, projects and chats, and the
 * model messages of earlier turns. Areas with files of their own use jsonFile.ts, writeAtomic.ts and secrets.ts.
 */
import { recordOf } from "../../common/json.ts"
import type { SavedLayout } from "../../common/records/settings.ts"
import type { SavedAppState } from "../../common/records/workspace.ts"
import type { Host } from "../host.ts"
import { createAppState } from "./appStateStore.ts"
import { createChatContext } from "./chatContext.ts"
import { createExchangedTexts } from "./exchangedTexts.ts"
import { createLayoutFile } from "./layoutFile.ts"
import { removeLeftovers } from "./leftovers.ts"
import { migrateLegacyUserData } from "./migrateLegacyUserData.ts"
import { createPastedPictures } from "./pastedPictures.ts"
import { Presence, withTextsBefore } from "./presence.ts"
import { saveFailure } from "./saveFailure.ts"
import { endWrites, finishWrites, keepNotesIn } from "./unfinishedWrites.ts"
import { writtenToDisk } from "./writeAtomic.ts"

/** Other windows on this folder may have saved something. */
const NEWS_PERIOD_MS = 1_000

export function register(host: Host): void {
  host.onReady(() => migrateLegacyUserData(host))
  host.onDrawn(() => removeLeftovers(host.shell.paths.userData()))
  host.onReady(() => keepNotesIn(host.dataFile("unfinished-writes")))
  host.onDrawn(finishWrites)
  host.onQuit(endWrites)

  const layout = createLayoutFile(host.dataFile("layout.json"), host.dataFile("appstate/lock"))
  host.handle("layout.get", () => layout.get() as SavedLayout | null)
  host.handle("layout.set", (next) => {
    layout.set(next)
    return true
  })

  const appState = createAppState(host.shell.paths.userData())
  // While the browser starts, the host has time to read what its page will ask for first.
  let readAhead: Promise<SavedAppState | null> | undefined
  host.onReady(() => {
    readAhead = appState.get({ inPortions: true })
    // The page hears of a failure when it asks.
    readAhead.catch(() => {})
  })
  let presence: Presence | undefined
  let isFollowed = false
  const withGrowing = <Answer extends object>(answer: Answer): Answer => {
    const growing = presence?.growingElsewhere() ?? []
    return growing.length > 0 ? { ...answer, growing } : answer
  }
  host.handle("appState.get", async (options) => {
    const reading = (options?.inPortions && readAhead) || appState.get(options)
    readAhead = undefined
    isFollowed = false
    const waited = presence?.beginAnew() ?? {}
    const answer = await reading
    // Nothing is sent by itself after a start: what waited is in the message box, before what was there.
    return answer && withGrowing({ ...answer, drafts: withTextsBefore(answer.drafts ?? {}, waited) })
  })
  host.handle("appState.more", async (ids) => withGrowing(await appState.more(ids)))
  host.handle("appState.growsHere", (messageId) => presence?.noteGrowing(messageId))
  host.handle("appState.patch", (patch) =>
    withReason(() => {
      const answer = appState.patch(recordOf(patch))
      presence?.noteWaiting(patch.waiting ?? {})
      return answer
    }),
  )
  host.handle("appState.set", (state) => withReason(() => appState.set(state)))
  host.handle("appState.news", (heard) => {
    isFollowed = true
    return appState.news(heard)
  })
  host.onReady(() => {
    presence = new Presence(host.dataFile("appstate/instances"))
    followOtherInstances(host, presence, appState.hasNews, () => isFollowed)
  })
  // By now the last window has sent its last save.
  host.onQuit(writtenToDisk)
  host.shell.life.onWillQuit(() => {
    try {
      appState.writeLegacySnapshot()
    } catch {
      // It is only a copy, for older versions.
    }
  })

  const chatContext = createChatContext(host.dataFile("chat-context"))
  host.handle("chatContext.put", (...args) => chatContext.put(...args))
  host.handle("chatContext.get", (...args) => chatContext.get(...args))
  const pictures = createPastedPictures(host, () => presence?.isAlone() ?? false)
  host.onDrawn(pictures.removeLeftovers)
  host.handle("chatContext.drop", (chatId, messageId) => {
    // Nobody waits for it: what stays now is looked for at the next start.
    if (!messageId) pictures.chatEnds(chatId).catch(() => {})
    return chatContext.drop(chatId, messageId)
  })

  const exchanged = createExchangedTexts(host.dataFile("exchanged-texts"))
  host.handle("exchangedTexts.get", exchanged.get)
  host.handle("exchangedTexts.put", exchanged.put)
  host.handle("exchangedTexts.drop", exchanged.drop)
}

function followOtherInstances(
  host: Host,
  presence: Presence,
  hasNews: () => boolean,
  /** Before its page listens, nothing may count as told. */
  isFollowed: () => boolean,
): void {
  const looking = setInterval(() => {
    try {
      if (hasNews()) host.push("appState.onNews")
      if (isFollowed() && presence.hasBecomeAlone()) host.push("appState.onAlone")
    } catch {
      // The disk may be away for a moment.
    }
  }, NEWS_PERIOD_MS).unref()
  host.onQuit(() => {
    clearInterval(looking)
    presence.end()
  })
}

/** The page shows the user why a save was refused. */
function withReason<T>(save: () => T): T {
  try {
    return save()
  } catch (error) {
    throw new Error(saveFailure(error))
  }
}
