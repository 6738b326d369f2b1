import type { CollabPerson } from "../../../common/records/account.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { listDocShares, listDocVersions } from "../../collab/calls.ts"
import { useAppStore } from "../../state/store.ts"
import { cloudIdForLocalDoc } from "./docAppOperation.ts"

/** Who else has written a document or may change it, in a sentence or two; "" when it is the reader's alone. */
export async function othersInDocument({ id, isImported }: LibraryEntry): Promise<string> {
  const cloudId = cloudIdForLocalDoc(id)
  if (!cloudId) return isImported ? "It was imported from a file, which anybody may have written." : ""
  try {
    const [{ owner, shares, link }, versions] = await Promise.all([listDocShares(cloudId), listDocVersions(cloudId)])
    const writers = namesOfOthers([
      owner,
      ...(versions ?? []).flatMap(({ created_by, contributors }) => [created_by, ...contributors]),
    ])
    const editors = namesOfOthers(shares.filter(({ role }) => role === "editor"))
    return [
      writers.length > 0 && `It was written by ${writers.join(", ")}.`,
      editors.length > 0 && `${editors.join(", ")} can change it.`,
      link?.enabled && link.role === "editor" && "Whoever has its link can change it.",
      isImported && "It was imported from a file.",
    ]
      .filter(Boolean)
      .join(" ")
  } catch {
    return "It is in the cloud as well, where others may have written it."
  }
}

function namesOfOthers(people: readonly CollabPerson[]): readonly string[] {
  const { account } = useAppStore.getState()
  const others = people.filter(({ user_id }) => user_id !== account?.id)
  return [...new Set(others.map(({ name, email }) => name || email))]
}
