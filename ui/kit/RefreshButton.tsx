import { RotateCw } from "lucide-react"
import { useState } from "react"
import { Button } from "./Button.tsx"
import { cx } from "./cx.ts"

interface RefreshButtonProps {
  /** Says itself what went wrong. */
  onRefresh: () => Promise<unknown>
  className?: string
}

export function RefreshButton({ onRefresh, className }: RefreshButtonProps) {
  const [isBusy, setIsBusy] = useState(false)
  const refresh = () => {
    setIsBusy(true)
    void onRefresh().finally(() => setIsBusy(false))
  }
  return (
    <Button variant="subtle" size="sm" className={className} disabled={isBusy} onClick={refresh}>
      <RotateCw className={cx("i i14", { turning: isBusy })} /> Refresh
    </Button>
  )
}
