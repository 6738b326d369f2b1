import type { CollabPerson } from "../common/records/account.ts"
import { accountById } from "./accounts.ts"
import type { Database } from "./database.ts"

export const toPerson = ({ id, email }: { readonly id: string; readonly email: string }): CollabPerson => ({
  user_id: id,
  name: "",
  email,
  avatar_url: null,
})

/** Null: an account that is no longer there. */
export function personById(db: Database, id: string | null): CollabPerson {
  const account = id === null ? null : accountById(db, id)
  return account ? toPerson(account) : { user_id: "", name: "Deleted account", email: "", avatar_url: null }
}

/**
 * Takes back what the `owners` shared by name with people who have just left their team, unless the two still know each
 * other otherwise. What was opened by a link stays.
 */
export function withdrawShares(db: Database, left: readonly string[], owners: readonly string[]): void {
  for (const account of left) {
    const around = new Set(peopleAround(db, account).map((person) => person.user_id))
    for (const owner of owners.filter((id) => !around.has(id))) {
      db.run(
        `delete from document_shares where account = ? and not by_link
           and document in (select id from documents where owner = ?)`,
        account,
        owner,
      )
    }
  }
}

/** The friends and teammates with whom an account may share, each once. */
export function peopleAround(db: Database, account: string): CollabPerson[] {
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
