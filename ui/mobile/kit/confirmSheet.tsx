import { type ReactNode, useState } from "react"
import { BottomSheet } from "./BottomSheet.tsx"
import { MobileButton } from "./MobileButton.tsx"

export interface Confirmation {
  readonly title: string
  readonly body?: string
  readonly confirmLabel?: string
  readonly danger?: boolean
  readonly onConfirm: () => void
}

/** Answers the sheet, which the caller places anywhere in its screen, and how to ask with it. */
export function useConfirmSheet(): readonly [sheet: ReactNode, openConfirm: (confirmation: Confirmation) => void] {
  const [asked, setAsked] = useState<Confirmation | null>(null)
  const close = () => setAsked(null)
  const confirm = () => {
    asked?.onConfirm()
    close()
  }
  const sheet = (
    <BottomSheet open={asked !== null} onClose={close} title={asked?.title ?? ""}>
      <div className="sheet-form">
        {asked?.body && <p>{asked.body}</p>}
        <MobileButton tone={asked?.danger ? "danger" : "accent"} onClick={confirm}>
          {asked?.confirmLabel ?? "Confirm"}
        </MobileButton>
        <MobileButton tone="quiet" first={asked?.danger} onClick={close}>
          Cancel
        </MobileButton>
      </div>
    </BottomSheet>
  )
  return [sheet, setAsked]
}
