import { useEffect, useState } from "react"
import type { AppProfile } from "../../common/records/reports.ts"
import { getBridge } from "../bridge.ts"

const normalInstance: AppProfile = { profile: "", dev: false }
let known: AppProfile | undefined
let request: Promise<AppProfile> | undefined

/** The launch profile of this window, asked for once. When it cannot be had, this is the normal instance. */
function loadAppProfile(): Promise<AppProfile> {
  request ??= askForProfile().then((profile) => {
    known = profile
    return profile
  })
  return request
}

export function useAppProfile(): AppProfile {
  const [profile, setProfile] = useState(known ?? normalInstance)
  useEffect(() => {
    let isShown = true
    void loadAppProfile().then((loaded) => isShown && setProfile(loaded))
    return () => {
      isShown = false
    }
  }, [])
  return profile
}

async function askForProfile(): Promise<AppProfile> {
  try {
    const answer = await getBridge()?.appProfile?.()
    return { profile: String(answer?.profile ?? ""), dev: answer?.dev === true }
  } catch {
    return normalInstance
  }
}
