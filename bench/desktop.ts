import type { JsonRecord } from "../common/json.ts"
import type { DesktopActResult } from "../common/records/desktop.ts"
import { startApp } from "../test/app.ts"
import { DESKTOP_PACKAGES, openForm } from "../test/desktop/form.ts"
import { startDisplay } from "../test/display.ts"
import { missingPackages } from "../tools/testPrograms.mjs"

/** In milliseconds, on a real display. Nothing where its programs are missing. */
export async function desktopTimes(rounds: number) {
  if (missingPackages([...DESKTOP_PACKAGES, "bubblewrap"]).length > 0) return null
  const display = await startDisplay()
  const app = await startApp({ env: display.env })
  const timeOf = async (member: string, options: object) => {
    const start = performance.now()
    const answer = await app.bridge<Partial<DesktopActResult> & JsonRecord>(`desktop.${member}`, options)
    const failure = answer.error ?? answer.results?.find(({ ok }) => !ok)?.error
    if (failure) throw new Error(String(failure))
    return performance.now() - start
  }
  try {
    await openForm(display, "travel", "Travel form")
    const click = { type: "click", name: "Done", mode: "foreground" }
    const times = { machine: await timeOf("vms.create", {}), read: [] as number[], click: [] as number[] }
    for (let round = 0; round < rounds; round++) {
      times.read.push(await timeOf("elements", { window: "Travel" }))
      times.click.push(await timeOf("act", { window: "Travel", allow_mouse: true, actions: [click] }))
    }
    return times
  } finally {
    await app.close()
    await display.close()
  }
}
