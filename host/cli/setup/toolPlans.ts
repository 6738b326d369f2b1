/** How one command-line tool is installed, signed in to and kept current. */
export interface SetupPlan {
  /** What the user knows the tool as. */
  readonly label: string
  /** The command, where it is not called like the tool. */
  readonly binary?: string
  /** By platform. Without an entry the tool can't be set up there. */
  readonly install: Readonly<Partial<Record<string, Installation>>>
  /** The user sets it up by hand; it is only looked for. */
  readonly guided?: true
  readonly signIn?: SignInPlan
  /** Without it the tool is installed once more. */
  readonly update?: string
  readonly winUnsupportedReason?: string
  /** The tool's maker gives it up. */
  readonly sunset?: { readonly note: string }
}

/** A command, or an installer that is fetched first, with its arguments. */
type Installation = { readonly command: string } | { readonly installer: string; readonly args?: string }

interface SignInPlan {
  readonly loginArgv: string
  /** One of them is in the address of the sign-in page. */
  readonly markers: readonly string[]
}

const onDesktops = (installation: Installation) => ({
  win32: installation,
  darwin: installation,
  linux: installation,
})

const npmPackage = (name: string) => ({
  install: onDesktops({ command: `npm install --global ${name}` }),
  update: `npm install --global ${name}@latest`,
})

export const SETUP: Readonly<Record<string, SetupPlan>> = {
  claude: {
    label: "Claude Code",
    install: onDesktops({ installer: "claude" }),
    signIn: { loginArgv: "auth login", markers: ["claude.ai", "anthropic"] },
    update: "claude update",
  },
  codex: {
    label: "ChatGPT",
    install: onDesktops({ installer: "codex" }),
    signIn: { loginArgv: "login", markers: ["openai", "chatgpt", "auth0"] },
  },
  grok: {
    label: "xAI Grok Build",
    install: { darwin: { installer: "grok" }, linux: { installer: "grok" } },
    signIn: { loginArgv: "login", markers: ["x.ai", "grok", "xai"] },
    winUnsupportedReason:
      "Grok Build has no native Windows build yet — it runs only on macOS/Linux (or inside WSL2). Use Claude or Codex here.",
  },
  gcloud: {
    label: "Google Cloud CLI",
    install: {
      win32: {
        command:
          "winget install --id Google.CloudSDK -e --silent --accept-package-agreements --accept-source-agreements",
      },
      darwin: { installer: "gcloud", args: '--disable-prompts --install-dir="$HOME"' },
      linux: { installer: "gcloud", args: '--disable-prompts --install-dir="$HOME"' },
    },
    signIn: { loginArgv: "auth login", markers: ["accounts.google.com", "cloud.google.com"] },
    update: "gcloud components update --quiet",
  },
  sf: {
    label: "Salesforce CLI",
    ...npmPackage("@salesforce/cli"),
    signIn: { loginArgv: "org login web", markers: ["salesforce.com", "force.com", "salesforce-setup"] },
  },
  m365: {
    label: "Microsoft 365",
    ...npmPackage("@pnp/cli-microsoft365"),
    signIn: {
      loginArgv: "login --authType browser",
      markers: ["login.microsoftonline.com", "microsoft.com/devicelogin", "login.live.com"],
    },
  },
  gam: { label: "Google Workspace", install: {}, guided: true },
  dropbox: { label: "Dropbox", binary: "dbxcli", install: {}, guided: true },
}

export const planOf = (tool: string): SetupPlan | undefined => (Object.hasOwn(SETUP, tool) ? SETUP[tool] : undefined)

export const binName = (tool: string): string => planOf(tool)?.binary ?? tool

/** Why the tool can't be set up on this computer; null when it can. */
export function unsupportedReason(
  { label, install, guided, winUnsupportedReason }: SetupPlan,
  platform: string,
): string | null {
  if (guided || install[platform]) return null
  if (platform === "win32" && winUnsupportedReason) return winUnsupportedReason
  return `${label} can't be set up automatically on this platform.`
}
