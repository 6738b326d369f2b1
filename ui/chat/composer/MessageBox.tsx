import { memo, type RefObject, useState } from "react"
import { TextBox } from "../../kit/index.ts"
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
  /** The word in the text as it was when the user typed it. */
  const [typed, setTyped] = useState<{ readonly text: string; readonly token: MenuToken } | null>(null)
  const token = typed?.text === text ? typed.token : null
  /** The place of a word whose menu the user has closed. */
  const [closedAt, setClosedAt] = useState<number | null>(null)
  const follow = ({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) => {
    const next = selectionStart === selectionEnd ? menuToken(value, selectionStart) : null
    setTyped(next && { text: value, token: next })
    if (next?.start !== closedAt) setClosedAt(null)
  }

  const isOpen = token !== null && token.start !== closedAt
  const Menu = token?.menu === "slash" ? SlashCommandMenu : MentionMenu
  return (
    <>
      <TextBox
        ref={box}
        value={text}
        className="draft growing"
        aria-label="Message"
        placeholder="Ask for anything, @ to mention, / for commands"
        rows={1}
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
