import "./broadcastConfirm.css"
import { m } from "framer-motion"
import { MessageSquare, SquareTerminal, TriangleAlert } from "lucide-react"
import { countOf } from "../../../common/countOf.ts"
import type { BroadcastConfirm } from "../../../common/records/workspace.ts"
import { Button, PANEL_EASE } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

const MAX_CHIPS = 14

/** What a chat wants to do and may not do without a yes. Lies at the lower edge of whatever holds it. */
export function BroadcastConfirmCard() {
  const asked = useAppStore((state) => state.ui.pendingConfirm)
  return asked && <ConfirmCard key={asked.token} asked={asked} />
}

function ConfirmCard({ asked: { token, title, text, targets, confirmLabel } }: { asked: BroadcastConfirm }) {
  const answer = (isConfirmed: boolean) => useAppStore.getState().resolveBroadcast(token, isConfirmed)
  const panels = countOf(targets.length, "panel")
  return (
    <m.section
      className="broadcast"
      role="alertdialog"
      aria-label={title}
      initial={{ opacity: 0, y: 12 }}
      animate={{ opacity: 1, y: 0 }}
      transition={{ duration: 0.26, ease: PANEL_EASE }}
    >
      <h3>
        <TriangleAlert className="i" /> <span>{title}</span>
      </h3>
      <p>{text}</p>
      {targets.length > 0 && (
        <ul>
          {targets.slice(0, MAX_CHIPS).map(({ id, kind, label }) => (
            <li key={id} title={label}>
              {kind === "terminal" ? <SquareTerminal className="i i12" /> : <MessageSquare className="i i12" />}
              <span className="cut">{label}</span>
            </li>
          ))}
          {targets.length > MAX_CHIPS && <li>+{targets.length - MAX_CHIPS} more</li>}
        </ul>
      )}
      <footer>
        <Button variant="ghost" onClick={() => answer(false)}>
          Cancel
        </Button>
        <Button onClick={() => answer(true)}>{confirmLabel || `Send to ${panels}`}</Button>
      </footer>
    </m.section>
  )
}
