import { hasAppBridge } from "../../bridge.ts"
import { currentViewport } from "../../kit/viewport.ts"
import { quietly, wait } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { views } from "../views.ts"
import { chooseLayout, type Layout } from "./chooseLayout.ts"

const HIDDEN_LOADING_MS = 250

const firstViews: Partial<Record<Layout, { preload(): Promise<unknown> }>> = {
  intro: views.WelcomeScreen,
  phone: views.MobileShell,
  signin: views.SignInScreen,
}

/** Mostly the page knows what to show, and has its code, so soon that the loading view need not appear. */
export async function firstLayoutReady(): Promise<void> {
  const loading = firstLayout().then((layout) => quietly(firstViews[layout]?.preload()))
  await Promise.race([loading, wait(HIDDEN_LOADING_MS)])
}

function firstLayout(): Promise<Layout> {
  return new Promise((resolve) => {
    const stop = useAppStore.subscribe(look)
    look()
    function look() {
      const page = { hasBridge: hasAppBridge(), isMobile: currentViewport.isMobile }
      const layout = chooseLayout(useAppStore.getState(), page)
      if (layout === "loading") return
      stop()
      resolve(layout)
    }
  })
}
