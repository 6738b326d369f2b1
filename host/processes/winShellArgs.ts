const SPECIAL = /[()\][%!^"`<>&|;, *?]/g

/**
 * How a Windows script such as one of npm's launchers is started: only the command interpreter runs it. Every argument
 * arrives as it is, except that a command line cannot hold line breaks.
 */
export function winShellArgs(script: string, args: readonly string[]): readonly string[] {
  const line = [escaped(script), ...args.map(launcherArgument)].join(" ")
  return ["/d", "/s", "/c", `"${line}"`]
}

function launcherArgument(text: string): string {
  const quoted = `"${text
    .replace(/\r?\n/g, " ")
    .replace(/(\\*)"/g, '$1$1\\"')
    .replace(/(\\+)$/, "$1$1")}"`
  // The interpreter reads it twice: here, and where the script hands its arguments on.
  return escaped(escaped(quoted))
}

const escaped = (text: string) => text.replace(SPECIAL, "^$&")
