import { withTemporaryFile } from "../../files/temporaryFile.ts"
import type { Host } from "../../host.ts"
import { type httpFetch, httpsFetch, networkReason } from "../../http.ts"

/** Where the makers of the tools publish their installers; a second address is for Windows. */
const addresses: Readonly<Record<string, readonly [string, string?]>> = {
  claude: ["https://claude.ai/install.sh", "https://claude.ai/install.ps1"],
  codex: ["https://chatgpt.com/codex/install.sh", "https://chatgpt.com/codex/install.ps1"],
  grok: ["https://x.ai/cli/install.sh"],
  gcloud: ["https://sdk.cloud.google.com"],
}

const FETCH_LIMIT_MS = 60_000

/** Fetches a tool's installer and hands it over as a file, but only whole: half a script may do anything. */
export async function withInstaller<T>(
  host: Host,
  name: string,
  signal: AbortSignal,
  use: (file: string) => Promise<T>,
  fetch?: typeof httpFetch,
): Promise<T> {
  const isWindows = host.shell.life.platform === "win32"
  const [everywhere = "", onWindows = everywhere] = addresses[name] ?? []
  const script = await fetchWhole(isWindows ? onWindows : everywhere, signal, fetch).catch((error) => {
    throw new Error(`The installer could not be fetched (${networkReason(error).replace(/\.$/, "")}).`)
  })
  return withTemporaryFile(isWindows ? "install.ps1" : "install.sh", script, use)
}

async function fetchWhole(address: string, signal: AbortSignal, fetch?: typeof httpFetch): Promise<Buffer> {
  const answer = await httpsFetch(address, { signal, timeoutMs: FETCH_LIMIT_MS }, fetch)
  if (answer.status !== 200) {
    await answer.body?.cancel()
    throw new Error(`status ${answer.status}`)
  }
  // Rejects when the connection ends before the body does.
  const script = Buffer.from(await answer.arrayBuffer())
  if (script.length === 0) throw new Error("it is empty")
  return script
}
