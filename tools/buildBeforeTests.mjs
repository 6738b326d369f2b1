import { run } from "./run.mjs"

/** Tests on the whole application run the code as it is now, however they were started. */
export async function setup() {
  // Under the test runner's NODE_ENV the page would be built as its developers get it.
  const command = [process.execPath, "tools/build.mjs"]
  if ((await run(command, { env: { NODE_ENV: undefined }, show: "failure" })) !== 0)
    throw new Error("The build failed.")
}
