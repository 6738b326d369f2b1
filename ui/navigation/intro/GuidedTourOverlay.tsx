import "./intro.css"
import { m } from "framer-motion"
import { ArrowLeft, ArrowRight } from "lucide-react"
import { type RefObject, useEffect, useRef } from "react"
import { BrandLogo } from "../../kit/brand/Brand.tsx"
import { Button, cx, IconButton, PANEL_EASE } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { tourPlace } from "./tourStops.ts"

/** Tells a story about the view that is shown behind it, and turns the views with its pages. */
export function GuidedTourOverlay() {
  const tour = useAppStore((state) => state.introTour)
  const hasAccount = useAppStore((state) => state.account !== null)
  const reduceMotion = useAppStore((state) => state.settings.reduceMotion)
  const mainButton = useRef<HTMLButtonElement>(null)
  const stop = tour?.stops[tour.idx]
  useShownPlace(stop?.id, tour?.idx)
  useKeptFocus(mainButton)
  if (!tour || !stop) return null

  const { setIntroTourIdx, endIntro, endIntroTour } = useAppStore.getState()
  const end = () => (hasAccount ? endIntro(true) : endIntroTour())
  const { idx, stops } = tour
  const isLast = idx === stops.length - 1
  const place = tourPlace(stop.id)
  return (
    <>
      {!reduceMotion && (
        <m.div
          className="tour-curtain"
          initial={{ opacity: 1 }}
          animate={{ opacity: 0 }}
          transition={{ duration: 0.8 }}
        />
      )}
      <div className="tour-cover" />
      <m.section
        className={cx("tour-card", { "above-composer": place.tab === "sessions" })}
        role="dialog"
        aria-label="Guided tour"
        initial={reduceMotion ? false : { opacity: 0, y: 32 }}
        animate={{ opacity: 1, y: 0 }}
        transition={{ delay: 0.45, duration: 0.5, ease: PANEL_EASE }}
      >
        <span className="progress">
          <i style={{ width: `${((idx + 1) / stops.length) * 100}%` }} />
        </span>
        <header>
          <BrandLogo size={18} />
          <span className="cut">Guided tour · {place.title}</span>
          <small>
            {idx + 1} / {stops.length}
          </small>
        </header>
        <div aria-live="polite">
          <h2>{stop.headline}</h2>
          <p>{stop.story}</p>
        </div>
        <footer>
          <Button variant="subtle" onClick={end}>
            Skip tour
          </Button>
          <i className="grow" />
          {idx > 0 && (
            <IconButton title="Previous stop" onClick={() => setIntroTourIdx(idx - 1)}>
              <ArrowLeft className="i" />
            </IconButton>
          )}
          <Button ref={mainButton} onClick={isLast ? end : () => setIntroTourIdx(idx + 1)}>
            {isLast ? (hasAccount ? "Finish" : "Finish — keep all this") : "Next"}
            {!isLast && <ArrowRight className="i i14" />}
          </Button>
        </footer>
      </m.section>
    </>
  )
}

/** The views behind the card take the focus as they appear, and nobody can work in them. */
function useKeptFocus(button: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const take = () => button.current?.focus({ preventScroll: true })
    const takeBack = ({ target }: FocusEvent) => {
      if (target instanceof Element && target.closest(".body")) take()
    }
    take()
    window.addEventListener("focusin", takeBack)
    return () => window.removeEventListener("focusin", takeBack)
  }, [button])
}

/** Brings the workspace to the place of the current stop, and closes the dock behind the tour. */
function useShownPlace(stopId: string | undefined, index: number | undefined): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a turned page brings the view back, also to the same place
  useEffect(() => {
    if (stopId === undefined) return
    const { setNav, toggleAssistant, chats, activeChatId, createChat } = useAppStore.getState()
    const { tab, assistant = false } = tourPlace(stopId)
    setNav(tab)
    // The stories point at the message box, which a newcomer has none of yet.
    if (tab === "sessions" && !chats[activeChatId]) createChat()
    toggleAssistant(assistant)
  }, [stopId, index])
  useEffect(() => () => useAppStore.getState().toggleAssistant(false), [])
}
