import type { TestContext } from "vitest"
import { missingPackages } from "../tools/testPrograms.mjs"

/**
 * The first line of a test that runs programs of tools/testPrograms.mjs, by their packages' names. Where some are
 * missing it is skipped and says which; with CI=true it fails.
 */
export function needs(context: TestContext, packages: readonly string[]): void {
  const missing = missingPackages(packages)
  if (missing.length === 0) return
  const reason = `This test needs the Debian packages ${missing.join(", ")}.`
  if (process.env.CI === "true") throw new Error(reason)
  console.warn(reason)
  context.skip(reason)
}
