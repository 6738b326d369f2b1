import { countOf } from "../../../common/countOf.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { removeDocShare } from "../../collab/calls.ts"
import { mirrorOf } from "../../state/cloudMirrors.ts"
import { useAppStore } from "../../state/store.ts"
import type { CloudLists } from "./useCloudLists.ts"
import { exchangeWhole } from "./useSharedCloudDoc.ts"

export interface Question {
  readonly title: string
  readonly message: string
  readonly confirmLabel: string
  /** Answers what has to be asked anew, where the first question is no longer true. */
  run(): Promise<Question | undefined>
}

type Reload = () => Promise<CloudLists>

/** What the user is asked before a document goes: its owner deletes it, everybody else leaves it. */
export const askToRemove = (document: CollabDocument, reload: Reload): Question =>
  document.my_role === "owner" ? confirmDeleteCloudDoc(document, reload) : confirmLeaveCloudDoc(document, reload)

function confirmDeleteCloudDoc(document: CollabDocument, reload: Reload): Question {
  const { id, title, share_count } = document
  const loss = share_count
    ? `${countOf(share_count, "person", "people")} you shared this with will lose access immediately, along with the shared edit history.`
    : "The cloud copy and its shared edit history are deleted."
  const hasCopy = localCopyOf(document) !== undefined
  const message = hasCopy
    ? `${loss} Your own copy in the Local tab is not touched.${share_count ? " This can't be undone." : ""}`
    : `${loss} This is the only copy: there is none in the Local tab. This can't be undone.`
  return {
    title: `Delete “${title}” from the cloud?`,
    message,
    confirmLabel: "Delete from cloud",
    async run() {
      const { removeCloudDoc, pushToast, loadLibrary } = useAppStore.getState()
      await loadLibrary()
      const copy = localCopyOf(document)
      // Another window may have deleted it since.
      if (hasCopy && !copy) return confirmDeleteCloudDoc(document, reload)
      // It may be older than what a workflow or an agent has written in the cloud since.
      if (copy) await exchangeWhole(document, copy)
      await removeCloudDoc(id)
      const { own } = await reload()
      // Others may still read it, so nothing is promised before it is gone.
      if (own.some((document) => document.id === id)) {
        throw new Error(`“${title}” could not be deleted from the cloud. Everybody who had access still has it.`)
      }
      pushToast({ kind: "success", text: `“${title}” removed from the cloud.` })
      return undefined
    },
  }
}

/** The user's own copy of a cloud document, which many have only once they were opened here. */
function localCopyOf(document: CollabDocument): LibraryEntry | undefined {
  const { library, ui } = useAppStore.getState()
  const copyId = mirrorOf(document, ui.cloudMirrors, library)
  return library.find(
    ({ id, kind }) => id === copyId && kind === document.doc_kind && !ui.mirrorOnlyDocIds.includes(id),
  )
}

function confirmLeaveCloudDoc({ id, title, owner }: CollabDocument, reload: Reload): Question {
  return {
    title: `Leave “${title}”?`,
    message: `You'll no longer see this document or be able to edit it. Nothing is deleted — ${owner.name || owner.email} still has it, and can share it with you again.`,
    confirmLabel: "Leave document",
    async run() {
      const { account } = useAppStore.getState()
      if (account) await removeDocShare(id, account.id)
      await reload()
      return undefined
    },
  }
}
