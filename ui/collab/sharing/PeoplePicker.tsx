import { Plus, Search } from "lucide-react"
import { type ReactNode, useEffect, useRef } from "react"
import type { CollabPerson } from "../../../common/records/account.ts"
import { Spinner } from "../../kit/index.ts"
import { PersonRow } from "../PersonRow.tsx"

interface PeoplePickerProps {
  search: string
  onSearch: (text: string) => void
  isSearching: boolean
  /** Null: not known yet. */
  people: readonly CollabPerson[] | null
  /** Said in place of an empty list. */
  empty: string
  busyId: string | null
  onPick: (person: CollabPerson) => void
  /** Beside the search field. */
  children?: ReactNode
}

/** The people who can be added, each by one press. */
export function PeoplePicker(props: PeoplePickerProps) {
  const { search, onSearch, isSearching, people, empty, busyId, onPick, children } = props
  const field = useRef<HTMLInputElement>(null)
  // It comes after the dialog, which has given the focus to something else by then.
  useEffect(() => field.current?.focus({ preventScroll: true }), [])
  return (
    <section className="people-picker">
      <div className="people-search">
        <label className="field grow">
          {isSearching ? <Spinner /> : <Search className="i i14" />}
          <input
            ref={field}
            aria-label="Search friends and teammates"
            placeholder="Search friends and teammates by name or email…"
            value={search}
            onChange={({ currentTarget }) => onSearch(currentTarget.value)}
          />
        </label>
        {children}
      </div>
      {people === null ? (
        <p>Loading…</p>
      ) : people.length === 0 ? (
        <p>{empty}</p>
      ) : (
        <ul>
          {people.map((person) => (
            <li key={person.user_id}>
              <button
                type="button"
                className="item"
                disabled={busyId === person.user_id}
                onClick={() => onPick(person)}
              >
                <PersonRow person={person}>
                  {busyId === person.user_id ? <Spinner /> : <Plus className="i i14" />}
                </PersonRow>
              </button>
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}
