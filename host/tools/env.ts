type Variables = Readonly<Record<string, string | undefined>>

/** Answers the saved keys by variable name. */
type EnvKeyProvider = () => Variables

let provider: EnvKeyProvider | undefined

/** Asked before every command. Anything but a function leaves commands without saved keys. */
export function setEnvKeyProvider(next: unknown): void {
  provider = typeof next === "function" ? (next as EnvKeyProvider) : undefined
}

let searchPath = async (): Promise<string> => process.env.PATH ?? ""

/** The host says where users' programs are; asked before every command, so that a new one is found. */
export function setSearchPath(ask: () => Promise<string>): void {
  searchPath = ask
}

/** As one text, in the system's form. */
export const programFolders = (): Promise<string> => searchPath()

const NAMES_EDITOR = /\b(?:GIT_)?EDITOR=|\bVISUAL=|\bcore\.editor\b/

/**
 * The environment of one command: the host's, over it the saved keys but for those `without`, and the search path that
 * finds users' programs.
 */
export function commandEnvironment(
  command: string,
  searchPath: string,
  own: Variables = process.env,
  without: readonly string[] = [],
): Record<string, string> {
  const environment: Record<string, string> = {}
  const saved = Object.entries(savedKeys()).filter(([name]) => !without.includes(name))
  for (const [name, value] of [...Object.entries(own), ...saved]) put(environment, name, value)
  put(environment, "PATH", searchPath)
  // Nobody sees the editor that Git would open, and wait for. This one leaves the text as it is.
  if (!NAMES_EDITOR.test(command)) put(environment, "GIT_EDITOR", "true")
  return environment
}

export function savedKeys(): Variables {
  try {
    return provider?.() ?? {}
  } catch {
    return {} // A locked key store is no reason to refuse every command.
  }
}

function put(environment: Record<string, string>, name: string, value: string | undefined): void {
  // Windows takes "Path" and "PATH" for one variable, and passes on both.
  if (process.platform === "win32") {
    const same = Object.keys(environment).find((known) => known.toUpperCase() === name.toUpperCase())
    if (same !== undefined) delete environment[same]
  }
  if (value !== undefined) environment[name] = value
}
