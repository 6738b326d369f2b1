import { isCliEngine } from "../../../common/cliEngines.ts"
import { enabledCliEngines, isCliEngineEnabled } from "../../models/engines.ts"
import { useAppStore } from "../../state/store.ts"

/**
 * Whether nothing could answer a message: the account's server runs no model, the user has saved no key, and no
 * command-line agent answers in this chat. Without a chat, one that is signed in will do.
 */
export const useLacksModel = (chatId?: string): boolean =>
  useAppStore(({ serverHasModels, providerGroups, chats, cliSetup }) => {
    if (serverHasModels !== false || providerGroups.length > 0) return false
    if (chatId === undefined) {
      return !enabledCliEngines.some((id) => cliSetup[id]?.installed && cliSetup[id].signedIn !== false)
    }
    const engine = chats[chatId]?.engine
    return !isCliEngine(engine) || !isCliEngineEnabled(engine)
  })
