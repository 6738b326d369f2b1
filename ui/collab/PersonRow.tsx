import "./collab.css"
import type { ReactNode } from "react"
import type { CollabPerson } from "../../common/records/account.ts"
import { Avatar } from "../kit/icons/Avatar.tsx"

export const personLabel = ({ name, email }: Pick<CollabPerson, "name" | "email">): string => name || email

interface PersonRowProps {
  person: CollabPerson
  /** What there is to say beside the address. */
  sub?: string | undefined
  /** A word beside the name. */
  mark?: string | undefined
  size?: number
  /** At the right. */
  children?: ReactNode
}

export function PersonRow({ person, sub, mark, size = 28, children }: PersonRowProps) {
  const { email, name, avatar_url } = person
  return (
    <div className="person">
      <Avatar email={email} name={name} avatarUrl={avatar_url} size={size} />
      <div>
        <b className="cut">
          {personLabel(person)} {mark && <em>{mark}</em>}
        </b>
        {name && <small className="cut">{email}</small>}
        {sub && (
          <small className="cut" title={sub}>
            {sub}
          </small>
        )}
      </div>
      {children}
    </div>
  )
}
