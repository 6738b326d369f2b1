import type { AppProfile } from "../records/reports.ts"
import { request, value } from "./kinds.ts"

export const identity = {
  isDesktop: value<true>(),
  platform: value<string>(),
  appProfile: request<() => AppProfile>(),
}
