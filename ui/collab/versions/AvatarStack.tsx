import type { CollabPerson } from "../../../common/records/account.ts"
import { Avatar } from "../../kit/icons/Avatar.tsx"
import { personLabel } from "../PersonRow.tsx"

const MAX_AVATARS = 4

export function AvatarStack({ people, size = 20 }: { people: readonly CollabPerson[]; size?: number }) {
  if (people.length === 0) return null
  return (
    <span className="avatars">
      {people.slice(0, MAX_AVATARS).map((person) => (
        <Avatar
          key={person.user_id}
          email={person.email}
          name={person.name}
          avatarUrl={person.avatar_url}
          size={size}
          title={personLabel(person)}
        />
      ))}
      {people.length > MAX_AVATARS && (
        <span className="avatar more" style={{ minWidth: size, height: size }}>
          +{people.length - MAX_AVATARS}
        </span>
      )}
    </span>
  )
}
