import "../collab.css"
import { X } from "lucide-react"
import { useEffect } from "react"
import { ConfirmDialog, FailedState, IconButton, LoadingState, Notice, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { OnlyHereNotice } from "../OnlyHereNotice.tsx"
import { InvitePeople } from "./InvitePeople.tsx"
import { JoinOrCreate } from "./JoinOrCreate.tsx"
import { RequestTeam } from "./RequestTeam.tsx"
import { SharedChatFolder } from "./SharedChatFolder.tsx"
import { TeamExperience } from "./TeamExperience.tsx"
import { TeamList } from "./TeamList.tsx"
import { DeleteTeam, TeamName } from "./TeamName.tsx"
import { TeamPeople } from "./TeamPeople.tsx"
import { managesTeam, useTeams } from "./useTeam.ts"

/** The user's teams: who is in them, how others get in, and what they set for everybody. */
export function TeamsPanel() {
  const isLoaded = useAppStore((state) => state.orgsLoaded)
  const problem = useAppStore((state) => state.orgsProblem)
  const { loadOrgs } = useAppStore.getState()
  const teams = useTeams()
  const { org, status, setStatus, question, ask, runTeamAction } = teams
  useEffect(() => void loadOrgs(), [loadOrgs])

  if (!isLoaded) return <LoadingState>Loading your teams…</LoadingState>
  if (!org && problem) {
    return (
      <FailedState title="Your teams could not be loaded" onRetry={() => void loadOrgs()}>
        {problem}
      </FailedState>
    )
  }
  return (
    <>
      {problem && problem !== status?.text && (
        <div className="team-status">
          <Notice kind="bad">{problem}</Notice>
        </div>
      )}
      {status && (
        <div className="team-status">
          <Notice
            kind={status.kind}
            action={
              <IconButton title="Close" className="small" onClick={() => setStatus(null)}>
                <X className="i i14" />
              </IconButton>
            }
          >
            {status.text}
          </Notice>
        </div>
      )}
      {org ? (
        <>
          <TeamList org={org} teams={teams} />
          <TeamExperience org={org} teams={teams} />
          <TeamPeople org={org} teams={teams} />
          {managesTeam(org) && <InvitePeople key={org.id} org={org} teams={teams} />}
          <SharedChatFolder />
          <RequestTeam />
          {managesTeam(org) && <TeamName key={`${org.id} name`} org={org} teams={teams} />}
          {org.role === "owner" && <DeleteTeam org={org} teams={teams} />}
        </>
      ) : (
        <TitledBlock
          title="You’re not in a team yet"
          desc="A team is what Pelmora needs before it can involve anyone else. With one you can share a document and edit it live with others, share a chat, and draw on a shared Company Brain."
        >
          <OnlyHereNotice />
          <JoinOrCreate teams={teams} />
          <p className="faint team-note">
            Nothing you already have moves or changes when you join a team. Your documents stay yours and stay private
            until you explicitly share one with a named person.
          </p>
        </TitledBlock>
      )}
      <ConfirmDialog
        open={question !== null}
        title={question?.title ?? ""}
        message={question?.message}
        confirmLabel={question?.confirmLabel}
        danger={question?.danger}
        onConfirm={() => question && void runTeamAction(question.action)}
        onClose={() => ask(null)}
      />
    </>
  )
}
