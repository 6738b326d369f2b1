import { runProgram } from "../processes/runProgram.ts"

const COPY_LIMIT_MS = 60_000

/** Gives a new file the access lists, labels and the like of the old one. Node.js knows nothing of them. */
export async function copyAttributes(from: string, to: string): Promise<void> {
  if (process.platform !== "linux") return
  // Another program does not share the host's open folders, but may go through them.
  const paths = [from, to].map((path) => path.replace(/^\/proc\/self\//, `/proc/${process.pid}/`))
  const args = ["--attributes-only", "--preserve=mode,xattr", "--", ...paths]
  await runProgram("cp", args, { cwd: "/", timeoutMs: COPY_LIMIT_MS }).catch(() => {})
}
