// `npm run bench`: prints how fast the application is, as ratios and times measured in this run.
import { setUp } from "./setup.mjs"

const { browser } = await setUp()
process.env.PMR_BROWSER = browser
await import("../dist/test/bench.js")
