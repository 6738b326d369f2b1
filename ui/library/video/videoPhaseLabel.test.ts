import { assert, test } from "vitest"
import { percentText, videoPhaseLabel } from "./videoPhaseLabel.ts"

test("each step of the work has its words", () => {
  const at = (phase: string, message?: string) => ({ scope: "render" as const, phase, ...(message && { message }) })
  assert.equal(videoPhaseLabel(null), "Working…")
  assert.equal(videoPhaseLabel(at("error")), "Working…")
  assert.equal(videoPhaseLabel(at("bundle")), "Compiling the video…")
  assert.equal(videoPhaseLabel(at("npm")), "Downloading…")
  assert.equal(videoPhaseLabel(at("npm", "x".repeat(200))), "x".repeat(90))
  assert.equal(percentText({ ...at("render"), percent: 0.416 }), "42%")
})
