import type { FriendRequestAnswer, FriendsList } from "../records/account.ts"
import { get, path, post, remove } from "./request.ts"

export const people = {
  friendsList: () => get<FriendsList>("/v1/friends"),
  friendRequest: (email: string) => post<FriendRequestAnswer>("/v1/friends/requests", { email }),
  friendAccept: (requestId: string) => post(path`/v1/friends/requests/${requestId}/accept`),
  /** Declines a request that was received, withdraws one that was sent. */
  friendDropRequest: (requestId: string) => remove(path`/v1/friends/requests/${requestId}`),
  friendRemove: (userId: string) => remove(path`/v1/friends/${userId}`),
}
