import { X } from "lucide-react"
import { useState } from "react"
import type { DocPermissions } from "../../../common/records/automation.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { Button, cx, IconButton, Modal, SectionLabel, SegmentedControl, Toggle, useEscape } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { accessTo, docPermissionsSummary, withAccess } from "./docPermissions.ts"

interface DocPermissionsControlProps {
  value: DocPermissions | undefined
  isTeam: boolean
  onChange: (value: DocPermissions | undefined) => void
}

/** Which cloud documents a step may use, wherever it runs. */
export function DocPermissionsControl({ value, isTeam, onChange }: DocPermissionsControlProps) {
  const [isOpen, setIsOpen] = useState(false)
  const open = () => {
    setIsOpen(true)
    void useAppStore.getState().loadCloudDocs()
  }
  return (
    <section className="doc-limit">
      <i className={cx("dot", value?.confine && "ok")} />
      <div>
        Document permissions
        <small>
          {docPermissionsSummary(value)}
          {isTeam && " Applies to every helper."}
        </small>
      </div>
      <Button variant="ghost" size="sm" onClick={open}>
        Set permissions
      </Button>
      <Modal open={isOpen} onClose={() => setIsOpen(false)} label="Document permissions">
        <PermissionsDialog value={value} isTeam={isTeam} onChange={onChange} onClose={() => setIsOpen(false)} />
      </Modal>
    </section>
  )
}

function PermissionsDialog({ value, isTeam, onChange, onClose }: DocPermissionsControlProps & { onClose: () => void }) {
  useEscape(true, onClose)
  const limited = value?.confine ? value : undefined
  return (
    <section className="dialog doc-permissions">
      <header>
        <div className="grow">
          <h2>Document permissions</h2>
          <p>{isTeam ? "Applies to the whole helper team in this block." : "For this block."}</p>
        </div>
        <IconButton title="Close" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      <Toggle
        checked={limited !== undefined}
        onChange={(isOn) => onChange(isOn ? { confine: true, readIds: [], editIds: [] } : undefined)}
        label={
          <>
            Limit which documents this block can use
            <small>
              Off — full access to all your cloud documents. On — only the documents you grant below; everything else is
              hidden.
            </small>
          </>
        }
      />
      {limited && <GrantList value={limited} onChange={onChange} />}
      <footer>
        <small>Saved with the workflow.</small>
        <Button size="sm" onClick={onClose}>
          Done
        </Button>
      </footer>
    </section>
  )
}

interface GrantListProps {
  value: DocPermissions
  onChange: (value: DocPermissions) => void
}

const isOffered = ({ kind }: CollabDocument) => kind === "library" || kind === "memory" || kind === "automation"

function GrantList({ value, onChange }: GrantListProps) {
  const all = useAppStore((state) => state.cloudDocs)
  const documents = all.filter(isOffered)
  if (documents.length === 0) {
    return <p>No cloud documents yet. Save one to the cloud (from the Library or Memory) to grant access here.</p>
  }
  return (
    <>
      <div className="section-head">
        <SectionLabel>Grant access</SectionLabel>
        <small>Edit includes read</small>
      </div>
      <ul>
        {documents.map(({ id, title, kind, description }) => (
          <li key={id}>
            <span className="cut" title={title}>
              {title} <small>{kind === "memory" && description ? `memory · ${description}` : kind}</small>
            </span>
            <SegmentedControl
              label={`Access to ${title}`}
              value={accessTo(value, id)}
              onChange={(access) => onChange(withAccess(value, id, access))}
              options={[
                { value: "none", label: "None" },
                { value: "read", label: "Read" },
                { value: "edit", label: "Edit" },
              ]}
            />
          </li>
        ))}
      </ul>
      {value.readIds.length + value.editIds.length === 0 && (
        <p>Nothing granted yet — with the limit on, this block can't use any document.</p>
      )}
    </>
  )
}
