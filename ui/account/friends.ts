import type { FriendsList } from "../../common/records/account.ts"
import { callServer } from "./callServer.ts"

export const emptyFriendsList: FriendsList = { friends: [], incoming: [], outgoing: [] }

export async function listFriends(): Promise<FriendsList> {
  return { ...emptyFriendsList, ...(await callServer<Partial<FriendsList> | null>("friendsList")) }
}

/** `sent`: a request went out, or the two are connected now. `message` says what happened. */
export const sendFriendRequest = (email: string) =>
  callServer<{ readonly sent: boolean; readonly message: string }>("friendRequest", email.trim())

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
