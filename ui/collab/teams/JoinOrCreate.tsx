import { useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import { callServer } from "../../account/callServer.ts"
import { Button, Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import type { Teams } from "./useTeam.ts"

/** The two ways into a team. */
export function JoinOrCreate({ teams }: { teams: Pick<Teams, "choose" | "setStatus"> }) {
  const { loadOrgs, joinOrg } = useAppStore.getState()
  const { choose, setStatus } = teams

  async function join(code: string): Promise<void> {
    const { id, name } = await joinOrg(code)
    choose(id)
    const text = `You’re in — welcome to ${name}. You can now share documents and chats with everyone here.`
    setStatus({ kind: "ok", text })
  }
  async function create(name: string): Promise<void> {
    const { id } = await callServer("createOrg", name)
    await loadOrgs()
    choose(id)
    setStatus({ kind: "ok", text: `${name} created. Generate an invite link below to bring people in.` })
  }
  return (
    <div className="team-forms">
      <OneFieldForm
        title="Join a team"
        placeholder="Paste an invite link or code"
        action="Join"
        note="Anyone with a team’s invite link can join. Your e-mail address doesn’t have to match."
        setStatus={setStatus}
        onSubmit={join}
      />
      <OneFieldForm
        title="Create a team"
        placeholder="Team name"
        action="Create"
        note="You’ll be its owner, and you can invite people right away."
        setStatus={setStatus}
        onSubmit={create}
      />
    </div>
  )
}

interface OneFieldFormProps extends Pick<Teams, "setStatus"> {
  title: string
  placeholder: string
  action: string
  note: string
  onSubmit: (text: string) => Promise<void>
}

function OneFieldForm({ title, placeholder, action, note, setStatus, onSubmit }: OneFieldFormProps) {
  const [text, setText] = useState("")
  const [isWorking, setIsWorking] = useState(false)
  const submit = async () => {
    if (!text.trim() || isWorking) return
    setIsWorking(true)
    setStatus(null)
    try {
      await onSubmit(text.trim())
      setText("")
    } catch (error) {
      setStatus({ kind: "bad", text: messageOf(error) })
    }
    setIsWorking(false)
  }
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <h3>{title}</h3>
      <div>
        <label className="field small grow">
          <input
            aria-label={placeholder}
            placeholder={placeholder}
            value={text}
            onChange={({ currentTarget }) => setText(currentTarget.value)}
          />
        </label>
        <Button type="submit" variant="ghost" disabled={isWorking || !text.trim()}>
          {isWorking && <Spinner />} {action}
        </Button>
      </div>
      <p>{note}</p>
    </form>
  )
}
