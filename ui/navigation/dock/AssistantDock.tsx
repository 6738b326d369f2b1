import "./dock.css"
import { AnimatePresence, m, useIsPresent } from "framer-motion"
import { useEffect, useRef, useState } from "react"
import { ASSISTANT_CHAT_ID } from "../../../common/records/workspace.ts"
import { BroadcastConfirmCard } from "../../chat/cards/BroadcastConfirmCard.tsx"
import { ChatPane } from "../../chat/index.ts"
import { clampAssistantWidth } from "../../kit/display/assistantWidth.ts"
import { cx, PANEL_EASE, PanelEdge, useCover } from "../../kit/index.ts"
import { textScale } from "../../kit/textScale.ts"
import { useViewport } from "../../kit/viewport.ts"
import { useAppStore } from "../../state/store.ts"

/** The Assistant's own chat, beside whatever the workspace shows, or over all of it. */
export function AssistantDock() {
  const isOpen = useAppStore((state) => state.ui.assistantOpen)
  const isFullscreen = useAppStore((state) => state.ui.assistantFullscreen)
  useEffect(() => {
    if (isOpen) useAppStore.getState().ensureAssistantChat()
  }, [isOpen])
  return (
    <AnimatePresence initial={false}>
      {isOpen && (isFullscreen ? <FullscreenAssistant key="full" /> : <DockedAssistant key="docked" />)}
    </AnimatePresence>
  )
}

const FULLSCREEN_SHARE = 0.82

/** Whoever drags the edge so far wants the dock over the whole window. */
const meansFullscreen = (wishedWidth: number) => wishedWidth * textScale() > window.innerWidth * FULLSCREEN_SHARE

function DockedAssistant() {
  const saved = useAppStore((state) => state.ui.assistantWidth)
  const [drag, setDrag] = useState<{ readonly width: number; readonly isFar: boolean } | null>(null)
  // Its limits follow the window and the size of the text.
  useViewport()
  useAppStore((state) => state.settings.fontScale)
  const isOpen = useIsPresent()
  const width = drag?.width ?? clampAssistantWidth(saved)
  const isBlank = useAppStore((state) => !state.chats[ASSISTANT_CHAT_ID]?.messages.length)
  const dock = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { introTour, ui } = useAppStore.getState()
    // Whoever opened it wants to write; at the start of the application, on a tour and for a question nobody has.
    const isWanted = document.activeElement !== document.body && !introTour && !ui.pendingConfirm
    if (isWanted) dock.current?.querySelector("textarea")?.focus({ preventScroll: true })
  }, [])
  return (
    <m.aside
      className="assistant-dock"
      inert={!isOpen}
      aria-label="Assistant"
      initial={{ width: 0 }}
      animate={{ width }}
      exit={{ width: 0 }}
      transition={drag ? { duration: 0 } : { duration: 0.3, ease: PANEL_EASE }}
    >
      <div ref={dock} className={cx({ dragged: drag })} style={{ width }}>
        <section className={cx("sheet", { blank: isBlank })}>
          <AssistantChat fullscreen={false} />
          {drag && <div className="dock-cover">{drag.isFar && <p>Release for full screen</p>}</div>}
        </section>
        <PanelEdge
          width={width}
          hold={clampAssistantWidth}
          title="Drag to resize · drag left to go full screen"
          onDrag={(held, wished) => setDrag(held === null ? null : { width: held, isFar: meansFullscreen(wished) })}
          onChange={(assistantWidth, wished) => {
            const { toggleAssistantFullscreen, patchUI } = useAppStore.getState()
            if (meansFullscreen(wished)) toggleAssistantFullscreen(true)
            else patchUI({ assistantWidth })
          }}
        />
      </div>
    </m.aside>
  )
}

function FullscreenAssistant() {
  useLeaveWhenShown()
  const layer = useRef<HTMLElement>(null)
  const isOpen = useIsPresent()
  useCover(layer, isOpen)
  return (
    <m.aside
      ref={layer}
      inert={!isOpen}
      className="assistant-full"
      aria-label="Assistant"
      initial={{ opacity: 0 }}
      animate={{ opacity: 1 }}
      exit={{ opacity: 0 }}
      transition={{ duration: 0.2 }}
    >
      <section className="sheet">
        <AssistantChat fullscreen />
      </section>
    </m.aside>
  )
}

/** Makes room for what the user opens from here, which would otherwise stay hidden. */
function useLeaveWhenShown(): void {
  useEffect(
    () =>
      useAppStore.subscribe((now, before) => {
        const isElsewhere = now.nav !== before.nav || now.activeChatId !== before.activeChatId
        if (isElsewhere && now.ui.assistantFullscreen) now.toggleAssistantFullscreen(false)
      }),
    [],
  )
}

function AssistantChat({ fullscreen }: { fullscreen: boolean }) {
  const { toggleAssistant, toggleAssistantFullscreen } = useAppStore.getState()
  return (
    <>
      <ChatPane
        chatId={ASSISTANT_CHAT_ID}
        dock
        fullscreen={fullscreen}
        onFullscreen={() => toggleAssistantFullscreen(!fullscreen)}
        onClose={() => toggleAssistant(false)}
      />
      <BroadcastConfirmCard />
    </>
  )
}
