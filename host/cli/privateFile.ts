import { mkdtemp, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { Host } from "../host.ts"

/** Hands something to another program as a file that only the user can read or change, and only while it is used. */
export async function withPrivateFile<T>(
  host: Host,
  name: string,
  content: string | Buffer,
  use: (file: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(host.shell.paths.temp(), "pelmora-"))
  try {
    const file = join(folder, name)
    await writeFile(file, content, { mode: 0o600 })
    return await use(file)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
