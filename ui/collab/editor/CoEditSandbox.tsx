import { useRef, useState } from "react"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { SegmentedControl, useCover } from "../../kit/index.ts"
import { CoEditor } from "./CoEditor.tsx"

/** As whom the second editor may write. */
const SANDBOX_PEERS = [
  { name: "Sandbox peer", email: "first@sandbox.invalid" },
  { name: "Second peer", email: "second@sandbox.invalid" },
] as const

interface CoEditSandboxProps {
  doc: CollabDocument
  onClose: () => void
}

/** One document in two editors, so that a developer can watch live editing without a second account. */
export function CoEditSandbox({ doc, onClose }: CoEditSandboxProps) {
  const [email, setEmail] = useState<string>(SANDBOX_PEERS[0].email)
  const layer = useRef<HTMLElement>(null)
  useCover(layer, true)
  return (
    <section ref={layer} className="co-edit-sandbox" aria-label={`${doc.title} in two editors`}>
      <header className="pane-head">
        <h1 className="grow">Co-editing sandbox</h1>
        <SegmentedControl
          label="Who writes in the second editor"
          value={email}
          onChange={setEmail}
          options={SANDBOX_PEERS.map((peer) => ({ value: peer.email, label: peer.name }))}
        />
      </header>
      <div>
        <CoEditor doc={doc} dense onClose={onClose} />
      </div>
      <div>
        <CoEditor
          key={email}
          doc={doc}
          identity={SANDBOX_PEERS.find((peer) => peer.email === email)}
          dense
          onClose={onClose}
        />
      </div>
    </section>
  )
}
