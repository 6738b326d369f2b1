import type { VideoProgress } from "../../../common/records/library.ts"

const labels: Readonly<Record<string, string>> = {
  browser: "Preparing the renderer…",
  bundle: "Compiling the video…",
  composition: "Reading the composition…",
  render: "Rendering frames…",
  done: "Finishing…",
}

export function videoPhaseLabel(progress: VideoProgress | null): string {
  if (progress?.phase === "npm") return progress.message?.slice(0, 90) || "Downloading…"
  return labels[progress?.phase ?? ""] ?? "Working…"
}

/** "42%", or "" while it is not known. */
export const percentText = (progress: VideoProgress | null): string =>
  progress?.percent === undefined ? "" : `${Math.round(progress.percent * 100)}%`
