// The application in a process of its own, with nobody in front of it: what would ask the person or reach the computer
// around it answers to the driver. The driver sends { id, command, args } and gets { id, value } or { id, error }.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto"
import { readFileSync } from "node:fs"

const chosen = { files: [], folder: null, save: null }
const opened = []
const crashReports = []

const key = Buffer.from(process.env.PMR_TEST_KEY, "base64")
delete process.env.PMR_TEST_KEY

const features = process.env.PMR_TEST_FEATURES ?? "{}"
globalThis.__pmrFeatures = JSON.parse(features)
const pageScript = readFileSync(new URL("../../dist/host/pageScript.js", import.meta.url), "utf8")

const { startHost } = await import("../../dist/host/start.js")
const { shell } = await startHost({
  pageScript: `globalThis.__pmrFeatures = ${features};\n${pageScript}`,
  mayLackSandbox: true,
  // Nobody looks at the pages of the test runner, and a quarter of the dots takes a fifth less of the machine.
  windowFlags: process.env.VITEST ? ["--force-device-scale-factor=0.5"] : [],
  // Also a development run gets its page from the build.
  development: false,
  dialogs: {
    openFiles: async () => chosen.files,
    openFolder: async () => chosen.folder,
    saveFile: async () => chosen.save,
  },
  system: {
    address: async (url) => opened.push(url) > 0,
    path: async (path) => opened.push(path) > 0,
  },
  // Without a key of the test's own it is the key store of the session bus that the test names.
  secrets:
    key.length === 0
      ? undefined
      : {
          prepare: async () => {},
          available: () => true,
          encrypt(text) {
            const nonce = randomBytes(12)
            const cipher = createCipheriv("aes-256-gcm", key, nonce)
            const data = Buffer.concat([cipher.update(text, "utf8"), cipher.final()])
            return Buffer.concat([nonce, cipher.getAuthTag(), data])
          },
          decrypt(bytes) {
            const decipher = createDecipheriv("aes-256-gcm", key, bytes.subarray(0, 12))
            decipher.setAuthTag(bytes.subarray(12, 28))
            return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString("utf8")
          },
        },
  updates: null,
  crash: { start: () => true, send: (report) => void crashReports.push(report), fromPage() {} },
})

const commands = {
  devtools: (method, params) => shell.devtools(method, params),
  evaluate: (code) => window().evaluate(code),
  reload: () => window().reload(),
  choose: (answers) => Object.assign(chosen, answers),
  opened: () => opened,
  crashReports: () => crashReports,
  quit: () => void shell.life.quit(),
}

function window() {
  const found = shell.windows.current()
  if (!found) throw new Error("The application has no window.")
  return found
}

process.on("message", async ({ id, command, args }) => {
  const answer = await Promise.resolve()
    .then(() => commands[command](...args))
    .then(
      (value) => ({ id, value }),
      (error) => ({ id, error: error.message }),
    )
  if (process.connected) process.send(answer)
})
// The application must not outlive its test.
process.on("disconnect", () => shell.life.quit())
