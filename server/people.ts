import type { Person } from "../common/records/account.ts"
import type { Database } from "./database.ts"

export const toPerson = ({ id, email }: { readonly id: string; readonly email: string }): Person => ({
  user_id: id,
  name: "",
  email,
  avatar_url: null,
})

/** The friends and teammates with whom an account may share, each once. */
export function peopleAround(db: Database, account: string): Person[] {
  return db
    .all<{ id: string; email: string }>(
      `select id, email from accounts where id <> ? and (
         id in (select friend from friendships where account = ?) or
         id in (select other.account from team_members own join team_members other using (team) join teams on id = team
                where own.account = ? and not suspended))
       order by email`,
      account,
      account,
      account,
    )
    .map(toPerson)
}
