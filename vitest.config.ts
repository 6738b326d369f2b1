import { defineConfig } from "vitest/config"
import { scriptText } from "./tools/scriptText.mjs"

// Rules beside their code run in Node or in a small made-up page, and so do several parts together (test/parts). The
// rest of test/ starts the whole application.
// A test that hangs must end; one that is slow on a busy machine must not fail.
const patience = 120_000
const patient = { setupFiles: ["test/patience.ts"], expect: { poll: { timeout: patience / 2 } } }

/** The limits of a script need a process of their own. */
const scripts = "ui/engine/script/*.test.ts"

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [scriptText()],
        test: {
          ...patient,
          name: "node",
          environment: "node",
          include: ["{host,common,server}/**/*.test.ts", "test/parts/**/*.test.ts", scripts],
          testTimeout: patience,
          hookTimeout: patience,
        },
      },
      {
        plugins: [scriptText()],
        test: {
          ...patient,
          name: "page",
          environment: "happy-dom",
          include: ["ui/**/*.test.{ts,tsx}"],
          exclude: [scripts],
          // Made-up pages side by side in few processes take a third of the time.
          pool: "vmThreads",
          testTimeout: patience,
          hookTimeout: patience,
        },
      },
      {
        plugins: [scriptText()],
        test: {
          ...patient,
          name: "application",
          environment: "node",
          include: ["test/**/*.test.ts"],
          exclude: ["test/parts/**"],
          testTimeout: 2 * patience,
          hookTimeout: 2 * patience,
          fileParallelism: true,
          maxWorkers: 4,
          // Whole applications have the machine to themselves: some of their tests wait no longer than a user would.
          sequence: { groupOrder: 1 },
          globalSetup: ["tools/buildBeforeTests.mjs"],
        },
      },
    ],
  },
})
