import { type RefObject, useEffect, useRef } from "react"

/** Hears what one frame says, and nobody else: any window may post to the page. */
export function useFrameMessages(frame: RefObject<HTMLIFrameElement | null>, onMessage: (data: unknown) => void): void {
  const latest = useRef(onMessage)
  useEffect(() => {
    latest.current = onMessage
  })
  useEffect(() => {
    const hear = ({ source, data }: MessageEvent) => {
      if (source && source === frame.current?.contentWindow) latest.current(data)
    }
    window.addEventListener("message", hear)
    return () => window.removeEventListener("message", hear)
  }, [frame])
}
