/** What the command line and the environment ask of this run. */
export interface Launch {
  /** A run that a test driver controls, with a hidden window and a user-data folder of its own. */
  readonly harness: { readonly port: number; readonly show: boolean } | null
  /** "" for the normal instance. */
  readonly profile: string
  /** The half of the primary screen that the window takes. */
  readonly tile: "left" | "right" | null
  readonly isDev: boolean
}

const HARNESS_PORT = 8377

export function readLaunch(args: readonly string[], env: Readonly<Record<string, string | undefined>>): Launch {
  const value = (flag: string) => args.find((arg) => arg.startsWith(`${flag}=`))?.split("=")[1] ?? ""
  const port = args.map((arg) => /^--pmr-harness=(\d+)/.exec(arg)?.[1]).find((digits) => digits !== undefined)
  const tile = value("--pmr-tile").toLowerCase()
  return {
    harness: args.some((arg) => arg.startsWith("--pmr-harness"))
      ? { port: port === undefined ? HARNESS_PORT : Number(port), show: args.includes("--pmr-harness-show") }
      : null,
    profile: value("--pmr-profile")
      .replace(/[^A-Za-z0-9_ -]/g, "")
      .trim()
      .slice(0, 24),
    tile: tile === "left" || tile === "right" ? tile : null,
    isDev: env.PMR_DEV === "1",
  }
}

export const APPLICATION_NAME = "Pelmora React"

/** Named beside the other applications' folders; only the normal instance takes over data of older versions. */
export function userDataName({ harness, profile }: Launch): string {
  if (harness) return `${APPLICATION_NAME} Harness`
  return profile ? `${APPLICATION_NAME} Profile ${profile}` : APPLICATION_NAME
}
