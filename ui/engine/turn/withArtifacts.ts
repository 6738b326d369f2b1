import type { ChatArtifact } from "../../../common/records/chat.ts"
import { isUserIn } from "../../kit/focus.ts"
import { changeChat } from "../../state/changes.ts"
import type { AppStore } from "../../state/store.ts"

/** What is shown beside the chat, or over it on a phone. */
const SHOWN = ".artifact-panel, .phone-sheet"

const PHONE_BOX = ".phone-composer textarea"

/**
 * Adds to a chat what was made in it, and shows the newest beside it; on a phone over it, unless the user has begun the
 * next message. For whoever is in another chat, or in what they look at already, it waits as its card: they may be writing
 * there.
 */
export function withArtifacts(state: AppStore, chatId: string, made: readonly ChatArtifact[]): Partial<AppStore> {
  const newest = made.at(-1)
  const isShown = newest && state.activeChatId === chatId && !isUserIn(SHOWN)
  return {
    ...changeChat(state, chatId, ({ artifacts }) => ({ artifacts: [...artifacts, ...made] })),
    ...(isShown && {
      ui: {
        ...state.ui,
        activeArtifactId: newest.id,
        artifactPanelOpen: true,
        ...(document.querySelector<HTMLTextAreaElement>(PHONE_BOX)?.value === "" && { coveredChatId: chatId }),
      },
    }),
  }
}
