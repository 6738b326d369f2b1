import { ArrowDown } from "lucide-react"
import { type RefObject, useEffect, useState } from "react"
import { IconButton } from "../../shell/kit/index.ts"

/** It stands where the messages fade out above the message box. */
const FADE_PX = 30

interface ToEndButtonProps {
  transcript: RefObject<HTMLElement | null>
  column: RefObject<HTMLElement | null>
  bottomPad: number
  onPress: () => void
}

/** Leads back to the newest words once they are half a view away. */
export function ToEndButton({ transcript, column, bottomPad, onPress }: ToEndButtonProps) {
  const [isAway, setIsAway] = useState(false)
  useEffect(() => {
    const list = transcript.current
    if (!list || !column.current) return
    const look = () => setIsAway(list.scrollHeight - list.scrollTop - list.clientHeight * 1.5 > 0)
    const observer = new ResizeObserver(look)
    observer.observe(column.current)
    list.addEventListener("scroll", look, { passive: true })
    return () => {
      observer.disconnect()
      list.removeEventListener("scroll", look)
    }
  }, [transcript, column])
  if (!isAway) return null
  return (
    <div className="transcript-end">
      <IconButton title="Go to the end" style={{ bottom: Math.max(bottomPad - FADE_PX, 12) }} onClick={onPress}>
        <ArrowDown className="i" />
      </IconButton>
    </div>
  )
}
