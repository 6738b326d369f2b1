import { spawn } from "node:child_process"
import { root } from "./root.mjs"

/** Runs a command in the project's folder and answers its exit code. `quiet` shows its output only when it fails. */
export function run([program, ...args], { env = {}, quiet = false } = {}) {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      cwd: root,
      stdio: ["ignore", quiet ? "pipe" : "inherit", quiet ? "pipe" : "inherit"],
      env: { ...process.env, ...env },
      shell: process.platform === "win32" && program === "npm",
    })
    const output = []
    for (const stream of [child.stdout, child.stderr]) stream?.on("data", (data) => output.push(data))
    child.once("error", () => resolve(127))
    child.once("close", (code) => {
      if (code !== 0) process.stderr.write(Buffer.concat(output))
      resolve(code ?? 1)
    })
  })
}
