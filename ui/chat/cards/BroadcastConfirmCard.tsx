import "./broadcastConfirm.css"
import { m } from "framer-motion"
import { MessageSquare, SquareTerminal, TriangleAlert } from "lucide-react"
import { useId } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { BroadcastConfirm } from "../../../common/records/workspace.ts"
import { Answers, AskedText, PANEL_EASE } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** What a chat wants to do and may not do without a yes. Lies at the lower edge of whatever holds it. */
export function BroadcastConfirmCard() {
  const asked = useAppStore((state) => state.ui.pendingConfirm)
  return asked && <ConfirmCard key={asked.token} asked={asked} />
}

function ConfirmCard({ asked: { token, title, text, targets, confirmLabel, danger } }: { asked: BroadcastConfirm }) {
  const id = useId()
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
      <AskedText id={id} text={text} />
      {targets.length > 0 && (
        <ul>
          {targets.map(({ id, kind, label }) => (
            <li key={id} title={label}>
              {kind === "terminal" ? <SquareTerminal className="i i12" /> : <MessageSquare className="i i12" />}
              <span className="cut">{label}</span>
            </li>
          ))}
        </ul>
      )}
      <footer>
        <Answers
          refuse="Cancel"
          agree={confirmLabel || `Send to ${countOf(targets.length, "panel")}`}
          about={id}
          danger={danger}
          onAnswer={(isConfirmed) => useAppStore.getState().resolveBroadcast(token, isConfirmed)}
        />
      </footer>
    </m.section>
  )
}
