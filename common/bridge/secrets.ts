import type { HostResult } from "../records/account.ts"
import type { SavedSignInListing, SignInInput } from "../records/credentials.ts"
import { request, shapedRequest } from "./kinds.ts"

export const secrets = {
  secrets: {
    list: request<() => HostResult<{ secrets: readonly SavedSignInListing[]; available: boolean }>>(),
    save: request<(input: SignInInput) => HostResult<{ secret: SavedSignInListing }>>(),
    remove: shapedRequest<(name: string) => HostResult, [{ readonly name: string }]>((name) => [{ name }]),
  },
}
