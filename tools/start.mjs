// `npm start`: makes everything ready and starts the application. What follows `npm start --` reaches it.
import { setUp } from "./setup.mjs"

const { browser } = await setUp()
process.env.PMR_BROWSER = browser
await import("../dist/host/run.js")
