import { RotateCw } from "lucide-react"
import { Button } from "./Button.tsx"
import { cx } from "./cx.ts"
import { useBusy } from "./useBusy.ts"

interface RefreshButtonProps {
  /** Says itself what went wrong. */
  onRefresh: () => Promise<unknown>
  className?: string
}

export function RefreshButton({ onRefresh, className }: RefreshButtonProps) {
  const [isBusy, refresh] = useBusy(onRefresh)
  return (
    <Button variant="subtle" size="sm" className={className} disabled={isBusy} onClick={refresh}>
      <RotateCw className={cx("i i14", { turning: isBusy })} /> Refresh
    </Button>
  )
}
