import { Copy, Link, RotateCw } from "lucide-react"
import type { ReactNode } from "react"
import type { ShareLink } from "../../../common/records/cloudDocuments.ts"
import { Button, cx, IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

interface LinkSectionProps {
  link: ShareLink | null
  isBusy: boolean
  /** What turning it off means for those who are in already. */
  turnOffTitle: string
  onTurnOff: () => void
  onRotate: () => void
  /** What whoever has the link may do. */
  children: ReactNode
  /** Shown while there is no link. */
  offer: ReactNode
}

export function LinkSection(props: LinkSectionProps) {
  const { link, isBusy, turnOffTitle, onTurnOff, onRotate, children, offer } = props
  const address = link?.enabled ? (link.url ?? link.code) : null
  return (
    <section className="share-link">
      <h3>
        <Link className="i i14" /> Anyone with the link
        {link?.enabled && (
          <Button variant="subtle" size="sm" title={turnOffTitle} disabled={isBusy} onClick={onTurnOff}>
            Turn off
          </Button>
        )}
      </h3>
      {address === null ? (
        offer
      ) : (
        <>
          <div className="share-address">
            <code className="field small" title={address}>
              <span className="cut">{address}</span>
            </code>
            <Button variant="ghost" title="Copy the link" onClick={() => void copyLink(address)}>
              <Copy className="i i14" /> Copy
            </Button>
            <IconButton
              title="Generate a fresh link — the current one stops working"
              disabled={isBusy}
              onClick={onRotate}
            >
              <RotateCw className={cx("i i14", { turning: isBusy })} />
            </IconButton>
          </div>
          {children}
        </>
      )}
    </section>
  )
}

async function copyLink(address: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(address)
    useAppStore.getState().pushToast({ kind: "success", text: "Link copied — send it to whoever needs it." })
  } catch {
    // The link stands there to be read.
  }
}
