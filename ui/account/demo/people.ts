import type { Account, CollabPerson } from "../../../common/records/account.ts"
import { mapAccountProfile } from "../profile.ts"
import { isoTime } from "./isoTime.ts"

const person = (user_id: string, name: string, email: string): CollabPerson => ({
  user_id,
  name,
  email,
  avatar_url: null,
})

export const demoUser = person("demo-user", "You", "you@example.com")

export const colleagues = [
  person("demo-mate", "Analyst", "analyst@example.com"),
  person("demo-mate-2", "Counsel", "counsel@example.com"),
] as const

/** Somebody without friends or a team is offered nobody to share with. */
export const demoFriends = colleagues.map((colleague) => ({ ...colleague, since: isoTime() }))

export const demoAccount: Account = mapAccountProfile({
  id: demoUser.user_id,
  email: demoUser.email,
  email_verified: true,
  features: { cli_engines: true, organizations: false },
})
