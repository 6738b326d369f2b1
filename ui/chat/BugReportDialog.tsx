import { Bug } from "lucide-react"
import { useState } from "react"
import type { BugReportAnswer } from "../../common/bridge/diagnostics.ts"
import type { ChatMessage } from "../../common/records/chat.ts"
import type { BugReport } from "../../common/records/reports.ts"
import type { Toast } from "../../common/records/workspace.ts"
import { Button, Modal, Spinner, TextBox, Toggle, useEscape } from "../kit/index.ts"
import { canSendReports, submitBugReport } from "../kit/reports.ts"
import { useAppStore } from "../state/store.ts"
import { useUnsaved } from "../state/unsaved/useUnsaved.ts"
import { copyText } from "./transcript/copyText.ts"

interface BugReportDialogProps {
  chatId: string
  open: boolean
  onClose: () => void
}

/** Tells the makers of the application what went wrong in a chat. */
export function BugReportDialog({ chatId, open, onClose }: BugReportDialogProps) {
  return (
    <Modal open={open} onClose={onClose} label="Report a bug">
      <BugReportForm chatId={chatId} onClose={onClose} />
    </Modal>
  )
}

const emptyReport = { description: "", expected: "", includesChat: false }

/** Only "Cancel" throws away what is written here. */
function BugReportForm({ chatId, onClose }: Omit<BugReportDialogProps, "open">) {
  const { form, change, discard, save } = useUnsaved(`report:${chatId}`, emptyReport)
  const { description, expected, includesChat } = form
  const [isSending, setIsSending] = useState(false)
  const [error, setError] = useState("")
  useEscape(true, onClose)

  const send = async () => {
    setIsSending(true)
    const report = bugReport(chatId, description.trim(), expected.trim(), includesChat)
    let outcome: Omit<Toast, "id"> | undefined
    await save(async () => {
      const answer = await submitBugReport(report)
      if (answer.ok) outcome = outcomeOf(answer)
      else setError(answer.error)
      return answer.ok ? form : null
    })
    setIsSending(false)
    if (!outcome) return
    useAppStore.getState().pushToast(outcome)
    onClose()
  }
  const cancel = () => {
    discard()
    onClose()
  }
  return (
    <form
      className="dialog bug-report"
      onSubmit={(event) => {
        event.preventDefault()
        if (description.trim() && !isSending) void send()
      }}
    >
      <header>
        <i className="tile-icon">
          <Bug className="i" />
        </i>
        <div>
          <h2>Report a bug</h2>
          <p>
            {canSendReports()
              ? "Your words go to the people who make this application."
              : "Your words are saved in a file on this computer. Nothing is sent."}
          </p>
        </div>
      </header>
      <label>
        What happened?
        <TextBox
          data-autofocus
          className="field growing"
          value={description}
          onChange={(event) => change({ description: event.target.value })}
        />
      </label>
      <label>
        What did you expect? <small>Optional</small>
        <TextBox
          className="field growing"
          value={expected}
          onChange={(event) => change({ expected: event.target.value })}
        />
      </label>
      <Toggle
        checked={includesChat}
        onChange={(isOn) => change({ includesChat: isOn })}
        label="Include the conversation"
      />
      {error && <small className="error">{error}</small>}
      <footer>
        <Button variant="ghost" size="sm" onClick={cancel}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={!description.trim() || isSending}>
          {isSending && <Spinner />} {canSendReports() ? "Send report" : "Save report"}
        </Button>
      </footer>
    </form>
  )
}

/** Whoever has to find the file gets the time to read where it is. */
const outcomeOf = (answer: BugReportAnswer & { ok: true }): Omit<Toast, "id"> =>
  answer.via === "file"
    ? { kind: "info", text: `Your report was saved, and not sent to anybody. It is in ${answer.path}`, ttl: 0 }
    : { kind: "success", text: "Thank you. Your report has been sent." }

function bugReport(chatId: string, description: string, expected: string, includesChat: boolean): BugReport {
  const { chats, account } = useAppStore.getState()
  const chat = chats[chatId]
  return {
    description,
    ...(expected && { expected }),
    chatId,
    ...(chat && { model: chat.model }),
    engine: chat?.engine ?? "pmr",
    ...(account && { accountEmail: account.email }),
    includeConversation: includesChat,
    ...(includesChat && chat && { conversation: conversationText(chat.messages) }),
  }
}

function conversationText(messages: readonly ChatMessage[]): string {
  const finished = messages.filter(({ streaming, protocol }) => !streaming && !protocol)
  return finished
    .map((message) => `${message.role === "user" ? "User" : "Assistant"}: ${copyText(message).trim()}`)
    .join("\n\n")
}
