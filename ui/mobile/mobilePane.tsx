import { ChevronLeft } from "lucide-react"
import { create } from "zustand"
import { useViewport } from "./viewport.ts"

interface MobilePane {
  /** Which half of a screen with a list and a detail a phone shows. */
  readonly pane: "index" | "detail"
  openDetail(): void
  closeDetail(): void
  setPane(pane: MobilePane["pane"]): void
}

const useMobilePane = create<MobilePane>()((set) => ({
  pane: "index",
  openDetail: () => set({ pane: "detail" }),
  closeDetail: () => set({ pane: "index" }),
  setPane: (pane) => set({ pane }),
}))

/** Leads back to the list. Only phones show it. */
export function MobileBackButton({ onBack, label = "Back" }: { onBack?: () => void; label?: string }) {
  const { isMobile } = useViewport()
  const closeDetail = useMobilePane((state) => state.closeDetail)
  if (!isMobile) return null
  return (
    <button type="button" className="icon-button back" aria-label={label} title={label} onClick={onBack ?? closeDetail}>
      <ChevronLeft className="i i20" />
    </button>
  )
}
