// `npm test`: everything that must hold before a change is accepted. `npm test -- memory`: the tests whose paths hold
// that word.
import { spawn } from "node:child_process"
import { root } from "./root.mjs"
import { run } from "./run.mjs"
import { setUp } from "./setup.mjs"
import { installTestPrograms } from "./systemPackages.mjs"

const [{ browser }] = await Promise.all([setUp(), installTestPrograms()])

const names = process.argv.slice(2)
if (names.length > 0) process.exit(await run(["npx", "vitest", "run", ...names], { env: { PMR_BROWSER: browser } }))

const quick = [
  ["types", "npm", ["run", "--silent", "types"]],
  ["lint", "npm", ["run", "--silent", "lint"]],
  ["rules", "npx", ["vitest", "run", "--project", "node", "--project", "page"]],
]
// Whole applications have the machine to themselves: some of their tests wait no longer than a user would.
const application = ["application", "npx", ["vitest", "run", "--project", "application"]]

const results = [...(await Promise.all(quick.map(runCheck))), await runCheck(application)]
const failed = results.filter(({ passed }) => !passed)
// Who sees only the end of all this learns there what failed.
for (const { name, said } of failed) console.log(`\n=== ${name} ended with:\n${said.slice(-6000)}`)
console.log(failed.length > 0 ? `\nFailed: ${failed.map(({ name }) => name).join(", ")}.` : "\nEverything passed.")
process.exit(failed.length > 0 ? 1 : 0)

/** Prints what the check says in one piece, once it has ended. */
function runCheck([name, program, args]) {
  const start = performance.now()
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      cwd: root,
      env: { ...process.env, PMR_BROWSER: browser },
      shell: process.platform === "win32",
    })
    const output = []
    child.stdout.on("data", (data) => output.push(data))
    child.stderr.on("data", (data) => output.push(data))
    child.once("close", (code) => {
      const seconds = ((performance.now() - start) / 1000).toFixed(1)
      console.log(`\n=== ${name}: ${code === 0 ? "passed" : "failed"} in ${seconds} s`)
      const said = Buffer.concat(output).toString()
      process.stdout.write(said)
      resolve({ name, passed: code === 0, said })
    })
  })
}
