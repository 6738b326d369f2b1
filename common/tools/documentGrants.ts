import { listOf, recordOf, textOf } from "../json.ts"

/** The cloud documents that one step of a workflow may use: all of the account's, or those that it was granted. */
export class DocumentGrants {
  readonly #granted: { readonly read: ReadonlySet<string>; readonly edit: Set<string> } | null

  constructor(permissions: unknown) {
    const { confine, readIds, editIds } = recordOf(permissions)
    const ids = (list: unknown) => new Set(listOf(list).map(textOf))
    this.#granted = confine === true ? { read: ids(readIds), edit: ids(editIds) } : null
  }

  get isLimited(): boolean {
    return this.#granted !== null
  }

  mayRead(id: string): boolean {
    return !this.#granted || this.#granted.read.has(id) || this.#granted.edit.has(id)
  }

  mayEdit(id: string): boolean {
    return !this.#granted || this.#granted.edit.has(id)
  }

  /** What the step itself has made is its own. */
  noteMade(id: string): void {
    this.#granted?.edit.add(id)
  }
}

export const NOT_GRANTED = "There is no such document, or this step may not use it."
