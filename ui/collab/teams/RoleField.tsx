import type { TeamRole } from "../../../common/records/teams.ts"
import { SelectField, type SelectOption } from "../../kit/index.ts"
import type { SelectFieldProps } from "../../kit/SelectField.tsx"
import { useAppStore } from "../../state/store.ts"

/** What a member may be. */
export function RoleField(props: Omit<SelectFieldProps<TeamRole>, "options">) {
  const hasBilling = useAppStore((state) => state.serverOffers.billing)
  const options: readonly SelectOption<TeamRole>[] = [
    { value: "member", label: "Member", hint: "Use the team, see members & usage" },
    { value: "admin", label: "Admin", hint: `Manage members${hasBilling ? ", invites & billing" : " & invites"}` },
  ]
  return <SelectField variant="ghost" menuWidth={260} options={options} {...props} />
}
