import { LazyMotion, MotionConfig } from "framer-motion"
import { useEffect } from "react"
import { hasAppBridge } from "../../bridge.ts"
import { useViewport } from "../../kit/viewport.ts"
import { firstPicture } from "../../state/start/firstPicture.ts"
import { useAppStore } from "../../state/store.ts"
import { AppBackdrop } from "./AppBackdrop.tsx"
import { chooseLayout } from "./chooseLayout.ts"
import { followWorkspace } from "./followWorkspace.ts"
import { listenForGlobalKeys } from "./globalKeys.ts"
import { handFocusOn } from "./handFocusOn.ts"
import { layouts } from "./layouts.tsx"
import { pressOnlySeen } from "./pressOnlySeen.ts"
import { usePaintedSettings } from "./usePaintedSettings.ts"

async function loadMotionFeatures() {
  await firstPicture()
  return (await import("./motionFeatures.ts")).domMax
}

export function AppRoot() {
  const { isMobile } = useViewport()
  const layout = useAppStore((state) => chooseLayout(state, { hasBridge: hasAppBridge(), isMobile }))
  const reduceMotion = useAppStore((state) => state.settings.reduceMotion)
  const Layout = layouts[layout]

  usePaintedSettings()
  useEffect(handFocusOn, [])
  useEffect(pressOnlySeen, [])
  useEffect(() => {
    const stopKeys = listenForGlobalKeys()
    const stopFollowing = followWorkspace()
    return () => {
      stopKeys()
      stopFollowing()
    }
  }, [])

  return (
    <MotionConfig reducedMotion={reduceMotion ? "always" : "never"}>
      <LazyMotion features={loadMotionFeatures} strict>
        <AppBackdrop />
        <div className="app" data-layout={layout}>
          <Layout />
        </div>
      </LazyMotion>
    </MotionConfig>
  )
}
