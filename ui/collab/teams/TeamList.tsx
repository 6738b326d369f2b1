import { ChevronRight, RotateCw } from "lucide-react"
import { useState } from "react"
import type { Organization } from "../../../common/records/account.ts"
import { Button, cx, Notice, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { JoinOrCreate } from "./JoinOrCreate.tsx"
import { RoleBadge } from "./RoleBadge.tsx"
import type { TeamProps } from "./useTeam.ts"

export function TeamList({ org, teams }: TeamProps) {
  const { orgs, choose, isBusy, runTeamAction, loadTeamDetails } = teams
  const [isOpen, setIsOpen] = useState(false)
  const refresh = async () => {
    await useAppStore.getState().loadOrgs()
    await loadTeamDetails()
  }
  return (
    <TitledBlock
      title="Your teams"
      desc="Pick a team to manage its people and invites."
      action={
        <Button variant="subtle" size="sm" disabled={isBusy} onClick={() => void runTeamAction(refresh)}>
          <RotateCw className={cx("i i14", { turning: isBusy })} /> Refresh
        </Button>
      }
    >
      <div className="team-list">
        {orgs.map((team) => (
          <button
            key={team.id}
            type="button"
            className={cx("item", { on: team === org })}
            aria-pressed={team === org}
            onClick={() => choose(team.id)}
          >
            <span>
              <b className="cut">{team.name}</b>
              <small>
                {countMembers(team)}
                {team.suspended && <em className="error"> · suspended</em>}
              </small>
            </span>
            <RoleBadge role={team.role} />
          </button>
        ))}
      </div>
      <div className="buttons">
        <Button variant="subtle" size="sm" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          <ChevronRight className={cx("i i14 fold-mark", { open: isOpen })} /> Join or create another team
        </Button>
      </div>
      {isOpen && <JoinOrCreate teams={teams} />}
      {org.suspended && (
        <Notice kind="bad">
          {org.name} is suspended. Its members can still sign in. Ask whoever runs your Pelmora server to reactivate it.
        </Notice>
      )}
    </TitledBlock>
  )
}

const countMembers = ({ memberCount }: Organization): string =>
  `${memberCount ?? "—"} ${memberCount === 1 ? "member" : "members"}`
