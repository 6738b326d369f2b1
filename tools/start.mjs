// What `npm start` does: makes everything ready and starts the application. What follows `npm start --` reaches it.
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { makeOpenCopy, removeOldCopies } from "./openCopy.mjs"
import { setUp } from "./setup.mjs"

const { browser } = await setUp()
process.env.PMR_BROWSER = browser
await import(pathToFileURL(join(await makeOpenCopy(), "host/run.js")).href)
await removeOldCopies()
