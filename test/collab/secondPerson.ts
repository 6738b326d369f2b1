import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { LocalServerFile } from "../../common/records/localServer.ts"
import { type App, startApp } from "../app.ts"

/** Another application, on the server of the first one. */
export async function startBeside(first: App): Promise<App> {
  const { port } = JSON.parse(readFileSync(join(first.userData, "server/server.json"), "utf8")) as LocalServerFile
  return startApp({ env: { PMR_API_BASE: `http://127.0.0.1:${port}` } })
}

/** The same with an account of its own. */
export async function startSecondPerson(first: App, email: string): Promise<App> {
  const second = await startBeside(first)
  await second.signUp(email)
  return second
}
