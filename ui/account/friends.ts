import { messageOf } from "../../common/failure.ts"
import type { FriendsList } from "../../common/records/account.ts"
import { callServer, ServerCallError } from "./callServer.ts"

export const emptyFriendsList: FriendsList = { friends: [], incoming: [], outgoing: [] }

export async function listFriends(): Promise<FriendsList> {
  return { ...emptyFriendsList, ...(await callServer("friendsList")) }
}

/** `sent`: a request went out, or the two are connected now. `message` says what happened. */
export const sendFriendRequest = (email: string) => callServer("friendRequest", email.trim())

export async function acceptFriend(requestId: string): Promise<void> {
  await callServer("friendAccept", requestId)
}

/** Declines a request to the user, or withdraws one of the user's own. */
export async function dropFriendRequest(requestId: string): Promise<void> {
  await callServer("friendDropRequest", requestId)
}

export async function removeFriend(userId: string): Promise<void> {
  await callServer("friendRemove", userId)
}

/** What went wrong with a call about friends, for the user. */
export function friendRequestErrorText(error: unknown): string {
  const status = error instanceof ServerCallError && error.status
  if (status === 404) {
    return "Couldn't reach the connections service — it may not be available on your version yet. Try again after updating."
  }
  if (status === 429) {
    return "Too many requests sent in the last hour. Try again a little later."
  }
  return messageOf(error) || "Couldn't send that request. Check your connection and try again."
}
