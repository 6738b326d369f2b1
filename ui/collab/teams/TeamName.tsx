import { Pencil, Trash2 } from "lucide-react"
import { useState } from "react"
import { callServer } from "../../account/callServer.ts"
import { Button, TitledBlock, useEscape } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import type { TeamProps } from "./useTeam.ts"

export function TeamName({ org, teams }: TeamProps) {
  /** Null while the name is not being changed. */
  const [typed, setTyped] = useState<string | null>(null)
  useEscape(typed !== null, () => setTyped(null))
  const name = typed?.trim() ?? ""
  const canSave = !teams.isBusy && name !== "" && name !== org.name
  const save = async () => {
    await callServer("updateOrg", org.id, { name })
    await useAppStore.getState().loadOrgs()
    setTyped(null)
  }
  return (
    <TitledBlock title="Team name" desc="What teammates see in their share pickers and their team list.">
      {typed === null ? (
        <div className="team-name">
          <b className="cut">{org.name}</b>
          <Button variant="ghost" size="sm" onClick={() => setTyped(org.name)}>
            <Pencil className="i i14" /> Rename
          </Button>
        </div>
      ) : (
        <form
          className="address-form"
          onSubmit={(event) => {
            event.preventDefault()
            if (canSave) void teams.runTeamAction(save, "Team renamed.")
          }}
        >
          <label className="field small grow">
            <input
              // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was pressed
              autoFocus
              aria-label="Team name"
              value={typed}
              onChange={({ currentTarget }) => setTyped(currentTarget.value)}
            />
          </label>
          <Button type="submit" disabled={!canSave}>
            Save
          </Button>
          <Button variant="subtle" onClick={() => setTyped(null)}>
            Cancel
          </Button>
        </form>
      )}
    </TitledBlock>
  )
}

export function DeleteTeam({ org, teams }: TeamProps) {
  const ask = () =>
    teams.ask({
      title: `Delete ${org.name}?`,
      message:
        "Everyone loses the team: shared documents stop being visible to teammates through it, the shared Company Brain goes, and the invite link stops working. Documents themselves stay with whoever owns them.",
      confirmLabel: "Delete team",
      danger: true,
      action: async () => {
        await callServer("deleteOrg", org.id)
        await useAppStore.getState().loadOrgs()
      },
    })
  return (
    <TitledBlock
      title="Delete this team"
      desc="Removes the team, its membership and its invites. Documents anyone shared stay with their owners; nothing in anyone's Library is deleted."
    >
      <Button variant="danger" disabled={teams.isBusy} onClick={ask}>
        <Trash2 className="i i14" /> Delete team
      </Button>
    </TitledBlock>
  )
}
