import { Mic } from "lucide-react"
import { memo, useEffect, useState } from "react"
import { formatTimecode } from "../../kit/display/timecode.ts"
import { IconButton, Spinner } from "../../kit/index.ts"
import type { DictationHandle } from "../dictation/useDictation.ts"

/** Starts and ends dictation. While it listens it shows for how long. */
export const DictateButton = memo(function DictateButton({ dictation }: { dictation: DictationHandle }) {
  const { state, toggle } = dictation
  if (state === "listening") {
    return (
      <button type="button" className="picker recording" title="Stop dictating" aria-pressed onClick={toggle}>
        <Mic className="i" />
        <RunningTime />
      </button>
    )
  }
  const isBusy = state === "starting" || state === "transcribing"
  return (
    <IconButton title={isBusy ? "One moment…" : "Dictate"} disabled={state === "transcribing"} onClick={toggle}>
      {isBusy ? <Spinner /> : <Mic className="i" />}
    </IconButton>
  )
})

function RunningTime() {
  const [seconds, setSeconds] = useState(0)
  useEffect(() => {
    const startedAt = performance.now()
    const timer = setInterval(() => setSeconds((performance.now() - startedAt) / 1000), 1000)
    return () => clearInterval(timer)
  }, [])
  return <time>{formatTimecode(seconds)}</time>
}
