import { spawn } from "node:child_process"
import { root } from "./root.mjs"

/**
 * Runs a command in the project's folder and answers its exit code. What it prints is shown at once, only when it fails
 * ("failure"), or not at all ("never").
 */
export function run([program, ...args], { env = {}, show = "always" } = {}) {
  const stream = show === "always" ? "inherit" : "pipe"
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      cwd: root,
      stdio: ["ignore", stream, stream],
      env: { ...process.env, ...env },
      shell: process.platform === "win32" && program.startsWith("np"),
    })
    const output = []
    for (const piped of [child.stdout, child.stderr]) piped?.on("data", (data) => output.push(data))
    child.once("error", () => resolve(127))
    child.once("close", (code) => {
      if (code !== 0 && show === "failure") process.stderr.write(Buffer.concat(output))
      resolve(code ?? 1)
    })
  })
}
