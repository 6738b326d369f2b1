import { recordOf } from "../../../common/json.ts"
import { type OwnerFile, ownerFile } from "../ownerFile.ts"

/** A password for a site or an application, and the name that goes with it. Both exist only encrypted. */
export interface SavedSignIn {
  readonly enc?: string
  readonly userEnc?: string
  readonly label?: string
  /** A part of the titles of the windows that it is for; empty for any window. */
  readonly scope?: string
  readonly createdAt?: number
  readonly updatedAt?: number
  readonly uses?: number
  readonly lastUsedAt?: number
  readonly lastWindow?: string
}

export type SignIns = ReadonlyMap<string, SavedSignIn>

export const signInFile = (path: () => string): OwnerFile<SignIns> => ownerFile(path, { decode, encode })

// Only this application writes the file, and every reader copes with a missing field.
const decode = (json: unknown): SignIns =>
  new Map(Object.entries(recordOf(recordOf(json).items) as Record<string, SavedSignIn>))

const encode = (items: SignIns) => ({ version: 1, items: Object.fromEntries(items) })
