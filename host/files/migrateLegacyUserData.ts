import { cpSync, existsSync, mkdirSync } from "node:fs"
import { join } from "node:path"
import type { Host } from "../host.ts"
import { APPLICATION_NAME, userDataName } from "../launch.ts"

const CONTENT = [
  ...["layout.json", "appstate.json", "secrets.json", "memory-config.json"],
  ...["library", "templates", "workflows", "memory"],
]

/** Copies what a version that named its folder otherwise has left, unless this folder has been used already. */
export function migrateLegacyUserData({ shell: { paths }, launch }: Host): void {
  if (userDataName(launch) !== APPLICATION_NAME) return
  const [from, to] = [paths.oldUserData(), paths.userData()]
  if (from === to || !existsSync(from)) return
  if (["appstate.json", "appstate", "secrets.json"].some((name) => existsSync(join(to, name)))) return
  mkdirSync(to, { recursive: true })
  for (const name of CONTENT.filter((entry) => existsSync(join(from, entry)))) {
    try {
      cpSync(join(from, name), join(to, name), { recursive: true })
    } catch {
      // The rest is worth having without it, and the old folder keeps it.
    }
  }
}
