// All that is loaded when a desktop is first used.
export { Desktop } from "./desktop.ts"
export { listWindows, readControls, takePicture } from "./looking.ts"
export { runSteps } from "./steps.ts"
export { resolveSteps } from "./targets.ts"
