import { Crown } from "lucide-react"
import type { Organization } from "../../../common/records/account.ts"
import { cx } from "../../kit/index.ts"

const labels = { owner: "Owner", admin: "Admin", member: "Member" } as const

export function RoleBadge({ role }: Pick<Organization, "role">) {
  return (
    <span className={cx("role-badge", role)}>
      {role === "owner" && <Crown className="i i12" />} {labels[role]}
    </span>
  )
}
