import type { Route } from "../http.ts"
import { peopleAround } from "../people.ts"

export const routes: readonly Route[] = [
  [
    "GET",
    "/v1/collab/people",
    ({ db, account, query }) => {
      const wanted = (query.get("q") ?? "").trim().toLowerCase()
      return { people: peopleAround(db, account.id).filter(({ email }) => email.includes(wanted)) }
    },
  ],
]
