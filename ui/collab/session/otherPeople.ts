import type { CollabPeer } from "./presence.ts"

/** Who has a document open in two windows is there once, and is nobody else to themselves. */
export function otherPeople(peers: readonly CollabPeer[], ownEmail: string | undefined): readonly CollabPeer[] {
  const others = peers.filter(({ email }) => email !== ownEmail)
  return [...new Map(others.map((peer) => [peer.email || peer.clientId, peer])).values()]
}
