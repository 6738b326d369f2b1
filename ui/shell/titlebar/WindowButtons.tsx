import { Copy, Minus, Square, X } from "lucide-react"
import { useEffect, useState } from "react"
import { getBridge } from "../../bridge.ts"

/** Hidden where the system draws its own buttons on the title bar. */
export function WindowButtons() {
  const isMaximized = useMaximized()
  return (
    <div className="window-buttons">
      <button type="button" title="Minimize" aria-label="Minimize" onClick={() => getBridge()?.minimize?.()}>
        <Minus className="i i14" />
      </button>
      <button
        type="button"
        title={isMaximized ? "Restore" : "Maximize"}
        aria-label={isMaximized ? "Restore" : "Maximize"}
        onClick={() => getBridge()?.toggleMaximize?.()}
      >
        {isMaximized ? <Copy className="i i14 restore" /> : <Square className="i i12" />}
      </button>
      <button type="button" className="close" title="Close" aria-label="Close" onClick={() => getBridge()?.close?.()}>
        <X className="i i14" />
      </button>
    </div>
  )
}

function useMaximized(): boolean {
  const [isMaximized, setIsMaximized] = useState(false)
  useEffect(() => {
    const bridge = getBridge()
    let isAsked = true
    const stop = bridge?.onMaximizedChanged?.((next) => {
      isAsked = false
      setIsMaximized(next)
    })
    bridge?.isMaximized?.().then(
      (now) => isAsked && setIsMaximized(now),
      // A window that cannot say it counts as not maximised.
      () => {},
    )
    return () => {
      isAsked = false
      stop?.()
    }
  }, [])
  return isMaximized
}
