import { createHash } from "node:crypto"
import { mkdtemp, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import { recordOf, textOf } from "../../../common/json.ts"
import { readJson } from "../../files/jsonFile.ts"
import type { Host } from "../../host.ts"
import { httpFetch } from "../../http.ts"

interface Installer {
  readonly address: string
  /** Of the version that somebody has read. Any other is not run. */
  readonly sha256: string
}

/** Where the makers of the tools publish their installers; a second address is for Windows. */
const addresses: Readonly<Record<string, readonly [string, string?]>> = {
  claude: ["https://claude.ai/install.sh", "https://claude.ai/install.ps1"],
  codex: ["https://chatgpt.com/codex/install.sh", "https://chatgpt.com/codex/install.ps1"],
  grok: ["https://x.ai/cli/install.sh"],
  gcloud: ["https://sdk.cloud.google.com"],
}

const FETCH_LIMIT_MS = 60_000

/**
 * Fetches a tool's installer and hands it over as a file, if it is the one that `cli-installers.json` in the user-data
 * folder names: `{"codex": {"sha256": "…"}}`, with another `address` where there is a mirror. Its makers change it
 * whenever they like, and it may do anything on the user's computer.
 */
export async function withInstaller<T>(
  host: Host,
  name: string,
  use: (file: string) => Promise<T>,
  fetch: typeof httpFetch = httpFetch,
): Promise<T> {
  const script = await fetchChecked(installerOf(host, name), fetch)
  const folder = await mkdtemp(join(host.shell.paths.temp(), "pelmora-install-"))
  try {
    const file = join(folder, host.shell.life.platform === "win32" ? "install.ps1" : "install.sh")
    await writeFile(file, script, { mode: 0o600 })
    return await use(file)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

function installerOf(host: Host, name: string): Installer {
  const chosen = recordOf(recordOf(readJson<unknown>(host.dataFile("cli-installers.json"), null))[name])
  const [everywhere = "", onWindows = everywhere] = addresses[name] ?? []
  return {
    address: textOf(chosen.address) || (host.shell.life.platform === "win32" ? onWindows : everywhere),
    sha256: textOf(chosen.sha256).toLowerCase(),
  }
}

async function fetchChecked({ address, sha256 }: Installer, fetch: typeof httpFetch): Promise<Buffer> {
  if (!sha256) throw new Error("The installer has not been checked yet, so it was not run.")
  if (!address.startsWith("https://")) throw new Error("The installer has no safe address, so it was not run.")
  const answer = await fetch(address, { timeoutMs: FETCH_LIMIT_MS })
  if (!answer.ok) throw new Error(`The installer could not be fetched (${answer.status}).`)
  const script = Buffer.from(await answer.arrayBuffer())
  if (createHash("sha256").update(script).digest("hex") !== sha256) {
    throw new Error("The installer is not the one that was checked, so it was not run.")
  }
  return script
}
