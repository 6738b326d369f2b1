import { UserRoundPlus, UsersRound } from "lucide-react"
import type { ReactNode } from "react"
import { Button } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** Leads to where one finds the people to share with. */
export function NobodyToPick({ children, onClose }: { children: ReactNode; onClose: () => void }) {
  const { openFriendSettings, openTeamSettings } = useAppStore.getState()
  const leaveFor = (open: () => void) => () => {
    open()
    onClose()
  }
  return (
    <section className="nobody-to-pick">
      <h3>Nobody to pick from yet</h3>
      <p>{children}</p>
      <div>
        <Button variant="ghost" onClick={leaveFor(openFriendSettings)}>
          <UserRoundPlus className="i i14" /> Add a friend
        </Button>
        <Button variant="subtle" onClick={leaveFor(openTeamSettings)}>
          <UsersRound className="i i14" /> Join or create a team
        </Button>
      </div>
    </section>
  )
}
