import type { EffortLevel } from "../../common/records/models.ts"

export const effortLabels: Readonly<Record<EffortLevel, string>> = {
  none: "None",
  minimal: "Minimal",
  low: "Low",
  medium: "Medium",
  high: "High",
  xhigh: "X-High",
  max: "Max",
}
