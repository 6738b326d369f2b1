import { readdir, stat } from "node:fs/promises"
import { join } from "node:path"

interface Surroundings {
  readonly home: string
  readonly platform: string
  readonly env: NodeJS.ProcessEnv
}

/** Files that a tool writes when somebody signs in, by their paths in the home folder. */
const credPaths: Readonly<Record<string, readonly string[]>> = {
  claude: [".claude/.credentials.json", ".config/claude/.credentials.json"],
  codex: [".codex/auth.json"],
  grok: [".grok/credentials.json", ".grok/auth.json", ".config/grok/auth.json"],
  sf: [".sf/config.json"],
  m365: [".cli-m365-tokens.json"],
  gam: [".gam/oauth2.txt", ".gam/oauth2service.json"],
  dropbox: [".config/dbxcli/auth.json"],
}

/** When somebody last signed in to the tool, by the newest file that is more than "{}"; 0 when nobody has. */
export async function credMtime(tool: string, surroundings: Surroundings): Promise<number> {
  const { home } = surroundings
  const paths = (credPaths[tool] ?? []).map((path) => join(home, path))
  if (tool === "gcloud") paths.push(...gcloudFiles(surroundings))
  if (tool === "sf") paths.push(...(await signedInOrgs(join(home, ".sfdx"))))
  const times = await Promise.all(
    paths.map(async (path) => {
      const file = await stat(path).catch(() => null)
      return file?.isFile() && file.size > 2 ? file.mtimeMs : 0
    }),
  )
  return Math.max(0, ...times)
}

/** "unknown": the tool keeps its sign-in where no file shows it. */
export async function credsPresent(tool: string, surroundings: Surroundings): Promise<boolean | "unknown"> {
  if ((await credMtime(tool, surroundings)) > 0) return true
  return tool === "claude" && surroundings.platform === "darwin" ? "unknown" : false
}

function gcloudFiles({ home, platform, env }: Surroundings): readonly string[] {
  const settings =
    platform === "win32" ? join(env.APPDATA || join(home, "AppData/Roaming"), "gcloud") : join(home, ".config/gcloud")
  const folder = env.CLOUDSDK_CONFIG || settings
  return ["credentials.db", "access_tokens.db", "application_default_credentials.json"].map((name) =>
    join(folder, name),
  )
}

/** One file each, beside two that are there before. */
async function signedInOrgs(folder: string): Promise<readonly string[]> {
  const names = await readdir(folder).catch(() => [])
  return names
    .filter((name) => name.endsWith(".json") && name !== "alias.json" && name !== "stash.json")
    .map((name) => join(folder, name))
}
