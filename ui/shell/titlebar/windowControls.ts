import { getBridge } from "../../bridge.ts"

const bridgeAtLoad = getBridge()

/** Whether the window is the application's own, so that the page can close, fold and enlarge it. */
export const hasWindowControls = Boolean(bridgeAtLoad?.isDesktop && bridgeAtLoad.isMaximized)
