import { type ReactNode, useEffect, useMemo, useState } from "react"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { ConfirmDialog } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { entryOf, othersInDocument } from "./othersInDocument.ts"

/** Something of the reader's that a document wants to use, such as a saved key. */
export interface Wanted {
  /** The same one is asked about once for each document. */
  readonly id: string
  readonly name: string
  /** What the document could do with it. */
  readonly meaning: string
}

export interface DocumentConsent {
  /** Whether others have a hand in the document, so that the reader has to agree to what it does in their name. */
  readonly isNeeded: () => Promise<boolean>
  /** `onAsk` hears that the reader is being asked. */
  readonly mayUse: (wanted: Wanted, onAsk: () => void) => Promise<boolean>
}

interface Question {
  readonly title: string
  readonly message: string
  readonly answer: (isAllowed: boolean) => void
}

/**
 * Asks the reader before a document that others have written acts in their name. Draw the dialog once. `reloads`: others
 * may have written what each of them brings.
 */
export function useDocumentConsent(
  document: LibraryEntry,
  reloads: number,
): readonly [dialog: ReactNode, consent: DocumentConsent] {
  const [question, setQuestion] = useState<Question | null>(null)
  const [isOpen, setIsOpen] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a newer record of the same document changes nothing
  const consent = useMemo(
    () =>
      createConsent(document, (next) => {
        setQuestion(next)
        setIsOpen(true)
      }),
    [document.id],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is for each of them
  useEffect(consent.forgetOthers, [consent, reloads])
  const dialog = question && (
    <ConfirmDialog
      key={question.title}
      unbidden
      danger
      open={isOpen}
      title={question.title}
      message={question.message}
      confirmLabel="Allow"
      cancelLabel="Don’t allow"
      onConfirm={() => question.answer(true)}
      onClose={() => {
        setIsOpen(false)
        question.answer(false)
      }}
    />
  )
  return [dialog, consent]
}

function createConsent(document: LibraryEntry, ask: (question: Question) => void) {
  let others: Promise<string> | undefined
  let changedAt: number | undefined
  /** Somebody else may have a hand in each newer text, also in one that comes without a reload. */
  async function othersInText(): Promise<string> {
    const entry = await entryOf(document.id)
    if (entry?.updatedAt !== changedAt) others = undefined
    changedAt = entry?.updatedAt
    others ??= othersInDocument(document.id, entry)
    return others
  }
  /** A no counts until the document is opened again. */
  const answers = new Map<string, Promise<boolean>>()
  let last: Promise<unknown> = Promise.resolve()

  const askAbout = ({ name, meaning }: Wanted, written: string) =>
    new Promise<boolean>((answer) => {
      const title = `Let “${inOneLine(document.title)}” use ${name}?`
      ask({ title, message: `${inOneLine(written)} ${meaning}`, answer })
    })

  return {
    forgetOthers() {
      others = undefined
    },
    isNeeded: async () => (await othersInText()) !== "",
    async mayUse(wanted: Wanted, onAsk: () => void) {
      const written = await othersInText()
      const id = `${document.id} ${wanted.id}`
      if (!written || useAppStore.getState().ui.documentConsents.includes(id)) return true
      onAsk()
      const answer = answers.get(id) ?? last.then(() => askAbout(wanted, written))
      answers.set(id, answer)
      last = answer
      const isAllowed = await answer
      const { ui, patchUI } = useAppStore.getState()
      if (isAllowed && !ui.documentConsents.includes(id)) patchUI({ documentConsents: [...ui.documentConsents, id] })
      return isAllowed
    },
  }
}
