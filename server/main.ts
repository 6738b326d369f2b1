import { readFileSync } from "node:fs"
import { parseArgs } from "node:util"
import { messageOf } from "../common/failure.ts"
import type { ScriptTurn } from "./scriptedModel.ts"
import { startServer } from "./startServer.ts"

// The account server as a program of its own. The applications of this computer start it and share it.
const { values } = parseArgs({
  options: {
    folder: { type: "string" },
    port: { type: "string", default: "0" },
    version: { type: "string", default: "" },
  },
})
process.title = "pelmora-server" // `killall node`, by which people end what they develop, must not end it
if (!values.folder) throw new Error("Say which folder the server keeps its data in: --folder <path>")

// The application that reads its errors may leave before it does.
process.stderr.on("error", () => {})

const scriptFile = process.env.PMR_MODEL_SCRIPT
await startServer({
  folder: values.folder,
  port: Number(values.port),
  version: values.version,
  script: scriptFile ? (JSON.parse(readFileSync(scriptFile, "utf8")) as ScriptTurn[]) : null,
  endsUnused: true,
  // A played model spends nobody's key.
  isPrivate: !scriptFile,
}).catch((error) => {
  // The application shows its user the last line.
  console.error(messageOf(error).replaceAll(/\s+/g, " "))
  process.exit(1)
})
