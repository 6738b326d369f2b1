import { ArrowUpRight } from "lucide-react"
import { useMemo } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { Routine, RoutineHandover, RoutineTarget } from "../../../common/records/automation.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { dateText } from "../../kit/display/facts.ts"
import { IconButton, SectionLabel, SelectField, Toggle } from "../../kit/index.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { liveChatsByRecency } from "../assistant/references.ts"
import { LabeledField } from "../fields/LabeledField.tsx"
import { TextField } from "../fields/TextField.tsx"
import { liveChatOf } from "../routines/routineChat.ts"
import { openChat } from "../workspaceCards/openChat.ts"

const kinds = [
  {
    kind: "fresh",
    title: "A new chat each run",
    text: "Every run starts clean. Only the notes file below carries anything forward.",
  },
  {
    kind: "rolling",
    title: "Keep one chat going",
    text: "Runs continue the same conversation until it fills up, then it starts a fresh one.",
  },
  { kind: "chat", title: "An existing chat", text: "Put a conversation you already have on this schedule." },
] as const

const MAX_CHATS = 60
const USUAL_ROLL_OVER = 70

interface RoutineTargetPickerProps {
  draft: Routine
  onChange: (target: RoutineTarget) => void
}

export function RoutineTargetPicker({ draft, onChange }: RoutineTargetPickerProps) {
  const { target = { kind: "fresh" } } = draft
  const chats = useChatsShallow()
  const recent = useMemo(() => liveChatsByRecency({ chats }).slice(0, MAX_CHATS), [chats])
  const live = liveChatOf({ chats }, draft)
  const choose = (kind: RoutineTarget["kind"]) => {
    if (kind === target.kind) return
    if (kind === "fresh") onChange({ kind })
    else onChange(kind === "chat" ? { kind, chatId: recent[0]?.id ?? "" } : { kind, rollAtContextPct: USUAL_ROLL_OVER })
  }
  return (
    <section>
      <SectionLabel>Which conversation</SectionLabel>
      <div className="targets">
        {kinds.map(({ kind, title, text }) => (
          <button key={kind} type="button" aria-pressed={kind === target.kind} onClick={() => choose(kind)}>
            <b>{title}</b>
            <small>{text}</small>
          </button>
        ))}
      </div>
      {target.kind === "chat" && (
        <ChatChoice
          chats={recent}
          chosen={chats[target.chatId]}
          onChoose={(chatId) => onChange({ ...target, chatId })}
        />
      )}
      {live && (
        <p className="hint">
          Currently running in “{live.title}”{" "}
          <button type="button" className="text-link" onClick={() => openChat(live.id)}>
            Open
          </button>
        </p>
      )}
      {target.kind !== "fresh" && (
        <RollOver
          handover={target}
          isOptional={target.kind === "chat"}
          onChange={(fields) => onChange({ ...target, ...fields })}
        />
      )}
    </section>
  )
}

interface ChatChoiceProps {
  chats: readonly Chat[]
  chosen: Chat | undefined
  onChoose: (chatId: string) => void
}

function ChatChoice({ chats, chosen, onChoose }: ChatChoiceProps) {
  if (chats.length === 0 && !chosen) return <p className="hint">You have no chats to schedule yet.</p>
  const options = (chosen && !chats.includes(chosen) ? [chosen, ...chats] : chats).map(chatOption)
  const gone = { value: "", label: "The chat this pointed at is gone", hint: "Pick another" }
  return (
    <>
      <div className="line">
        <SelectField
          ariaLabel="Chat to run this routine in"
          placeholder="Choose a chat…"
          value={chosen?.id ?? ""}
          options={chosen ? options : [gone, ...options]}
          onChange={(chatId) => chatId && onChoose(chatId)}
        />
        {chosen && (
          <IconButton title="Open this chat" onClick={() => openChat(chosen.id)}>
            <ArrowUpRight className="i" />
          </IconButton>
        )}
      </div>
      <p className="hint">
        The chat keeps its own assistant, model, working folder and permission mode — a schedule does not change how a
        conversation you set up works.
      </p>
    </>
  )
}

function chatOption({ id, title, messages, updatedAt }: Chat) {
  const count = countOf(messages.length, "message")
  return { value: id, label: title, hint: `${count} · ${dateText(updatedAt)}` }
}

interface RollOverProps {
  handover: RoutineHandover
  /** A chat of the user's own may also go on for ever. */
  isOptional: boolean
  onChange: (fields: RoutineHandover) => void
}

function RollOver({ handover: { rollAtContextPct = 0, handoffPrompt }, isOptional, onChange }: RollOverProps) {
  const percent = rollAtContextPct || USUAL_ROLL_OVER
  return (
    <>
      {isOptional && (
        <Toggle
          checked={rollAtContextPct > 0}
          onChange={(isOn) => onChange({ rollAtContextPct: isOn ? USUAL_ROLL_OVER : undefined })}
          label="Start a fresh chat when this one fills up"
        />
      )}
      {(!isOptional || rollAtContextPct > 0) && (
        <>
          <div className="line">
            Roll over at
            <input
              type="range"
              className="range"
              aria-label="Roll over at"
              style={{ "--at": (percent - 10) / 85 } as React.CSSProperties}
              min={10}
              max={95}
              step={5}
              value={percent}
              onChange={({ currentTarget }) => onChange({ rollAtContextPct: Number(currentTarget.value) })}
            />
            <b>{percent}%</b>
          </div>
          <p className="hint">
            of the model’s context window. At that point the run writes its notes file and the next run starts in a new
            chat. Below 90%, so the chat rolls over before the app compacts it.
          </p>
          <LabeledField
            label="What to ask before rolling over"
            hint="Left empty, it asks the agent to write everything the next session needs into the notes file."
          >
            <TextField
              lines={2}
              label="What to ask before rolling over"
              placeholder="Write down where things stand before this conversation is replaced…"
              value={handoffPrompt ?? ""}
              onChange={(text) => onChange({ handoffPrompt: text || undefined })}
            />
          </LabeledField>
        </>
      )}
    </>
  )
}
