import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { assert, test } from "vitest"
import type { KeyedFetchRequest } from "../../../common/records/credentials.ts"
import * as api from "../../../host/api/index.ts"
import * as credentials from "../../../host/credentials/index.ts"
import * as models from "../../../host/models/index.ts"
import * as tools from "../../../host/tools/index.ts"
import { startServer } from "../../../server/startServer.ts"
import { createFakeHost } from "../../fakeHost.ts"

const planted = {
  apiKey: "sk-Planted-api-key-0123456789",
  password: "Planted password 0123456789",
  username: "planted.user@example.org",
  mcpToken: "planted-mcp-token-0123456789",
  accountPassword: "planted account 0123456789",
}

test("after a whole run no secret lies in a file, a log or an answer to the page", async () => {
  using fake = createFakeHost()
  const server = await startServer({
    folder: fake.host.dataFile("server"),
    port: 0,
    script: [{ steps: [{ text: "Hello." }] }, { steps: [{ refuse: 400, detail: "no" }] }],
  })
  process.env.PMR_API_BASE = server.base
  const answers: unknown[] = []
  const ask = async (name: string, ...args: unknown[]) => {
    const answer = await fake.request(name, ...args).catch((error: Error) => error.message)
    answers.push(answer)
    return JSON.stringify(answer)
  }
  try {
    for (const area of [api, credentials, tools]) area.register(fake.host)
    models.register(fake.host, credentials.getCredentials())
    await fake.ready()

    await ask("setRemember", true)
    assert.match(await ask("api", "signup", ["ada@example.org", planted.accountPassword]), /"ok":true/)
    const tokens = await api.getApiClient()?.refresh()
    assert.isString(tokens?.refresh_token)

    assert.match(
      await ask("envKeys.import", { group: "Example", host: "example.com", text: `SERVICE_KEY=${planted.apiKey}` }),
      /"ok":true/,
    )
    assert.match(
      await ask("secrets.save", { label: "Site", value: planted.password, username: planted.username }),
      /"ok":true/,
    )
    const script = fileURLToPath(new URL("mcpServer.mjs", import.meta.url))
    const mcpServer = { name: "s", command: process.execPath, args: [script], env: { TOKEN: planted.mcpToken } }
    assert.match(await ask("mcp.add", "pmr", mcpServer), /"ok":true/)

    const command = "echo $SERVICE_KEY; ls $SERVICE_KEY"
    const printed = await ask("invokeTool", { name: "run_shell", args: { command }, root: fake.userData })
    assert.include(printed, "{{env:SERVICE_KEY}}")
    const elsewhere: KeyedFetchRequest = { url: "https://example.org/{{env:SERVICE_KEY}}" }
    assert.match(await ask("envKeys.fetch", elsewhere), /is only used for example\.com/)
    for (const expected of ["done", "error"]) {
      const tool = { type: "function", function: { name: "t", description: "", parameters: {} } }
      const messages = [{ role: "user", content: "Hi" }]
      const events = await fake.stream("aiStream", { payload: { model: "m", messages, tools: [tool] } }).events
      assert.equal(events.at(-1)?.type, expected)
      answers.push(events)
    }
    for (const name of ["envKeys.list", "envKeys.names", "envKeys.providers", "secrets.list", "mcp.pmrToolSchemas"]) {
      await ask(name)
    }
    await ask("mcp.list", "pmr")
    await fake.quit()

    const secrets = { ...planted, ...tokens, access_expires_at: undefined }
    const written = readdirSync(fake.userData, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
    assert.includeMembers(
      written.map((path) => path.slice(fake.userData.length + 1)),
      ["engine-log.jsonl", "env-vault.json", "pmr-mcp.json", "secrets-vault.json", "secrets.json"],
    )
    for (const [name, secret] of Object.entries(secrets)) {
      if (!secret) continue
      for (const file of written) assert.isFalse(readFileSync(file).includes(secret), `${name} in ${file}`)
      // The page shows the user's own name for a site.
      if (name !== "username") assert.notInclude(JSON.stringify([answers, fake.pushed]), secret, name)
    }
  } finally {
    delete process.env.PMR_API_BASE
    await server.close()
  }
})
