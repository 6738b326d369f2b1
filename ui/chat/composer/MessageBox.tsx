import { memo, type RefObject, useLayoutEffect, useState } from "react"
import { pageService } from "../../state/services.ts"
import { useAppStore } from "../../state/store.ts"
import { isSendKey } from "./isSendKey.ts"
import { MentionMenu } from "./MentionMenu.tsx"
import { type MenuToken, menuToken } from "./menuToken.ts"
import { SlashCommandMenu } from "./SlashCommandMenu.tsx"

interface MessageBoxProps {
  chatId: string
  text: string
  onChange: (text: string) => void
  onSend: () => void
  box: RefObject<HTMLTextAreaElement | null>
  /** What the menus open above. */
  composer: RefObject<HTMLElement | null>
}

/** The text box, with the menus for "/" and "@". */
export const MessageBox = memo(function MessageBox({ chatId, text, onChange, onSend, box, composer }: MessageBoxProps) {
  const [token, setToken] = useState<MenuToken | null>(null)
  /** The place of a word whose menu the user has closed. */
  const [closedAt, setClosedAt] = useState<number | null>(null)
  const follow = ({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) => {
    const next = selectionStart === selectionEnd ? menuToken(value, selectionStart) : null
    setToken(next)
    if (next?.start !== closedAt) setClosedAt(null)
  }

  // Not through `value`: React would write each letter into the element anew, and undo would take them back one by one.
  useLayoutEffect(() => {
    if (!box.current || box.current.value === text) return
    box.current.value = text
    setToken(null)
  }, [box, text])

  const isOpen = token !== null && token.start !== closedAt
  const Menu = token?.menu === "slash" ? SlashCommandMenu : MentionMenu
  return (
    <>
      <textarea
        ref={box}
        className="draft growing"
        aria-label="Message"
        placeholder="Ask for anything, @ to mention, / for commands"
        rows={1}
        dir="auto"
        onChange={({ currentTarget }) => {
          follow(currentTarget)
          onChange(currentTarget.value)
          if (currentTarget.value) pageService("noteSharedChatTyping")?.(chatId)
        }}
        onSelect={({ currentTarget }) => follow(currentTarget)}
        onKeyDown={(event) => {
          if (!isSendKey(event, useAppStore.getState().settings.sendOnEnter)) return
          event.preventDefault()
          onSend()
        }}
      />
      {isOpen && (
        <Menu chatId={chatId} token={token} box={box} anchorRef={composer} onClose={() => setClosedAt(token.start)} />
      )}
    </>
  )
})
