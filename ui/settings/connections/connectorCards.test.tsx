import { MotionGlobalConfig } from "framer-motion"
import { act } from "react"
import { createRoot, type Root } from "react-dom/client"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import type { McpServerInput } from "../../../common/records/credentials.ts"
import type { SetupEvent } from "../../../common/records/terminals.ts"
import { emptyCliSetup } from "../../state/cliSetup.ts"
import { useAppStore } from "../../state/store.ts"
import { firstState } from "../../state/workspaceState.ts"
import { CliConnectorCard } from "./CliConnectorCard.tsx"
import { McpConnectorCard } from "./McpConnectorCard.tsx"
import { RemoteConnectorCard } from "./RemoteConnectorCard.tsx"

const app = { id: "ledger", name: "Ledger", accent: "#112233", blurb: "Books.", mentionText: "" }

MotionGlobalConfig.skipAnimations = true

let root: Root
let sent: unknown[]
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  useAppStore.setState({ ...firstState(), cliSetup: { ledger: emptyCliSetup } })
  root = createRoot(document.body.appendChild(document.createElement("div")))
  sent = []
})
afterEach(() => {
  act(() => root.unmount())
  document.body.replaceChildren()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const text = () => document.body.textContent
async function press(label: string): Promise<void> {
  const button = [...document.querySelectorAll("button")].find((one) => one.textContent === label)
  await act(async () => button?.click())
}

test("an app with a command-line tool is installed with one click, and shows how that goes", async () => {
  let tell!: (event: SetupEvent) => void
  vi.stubGlobal("pmr", {
    isDesktop: true,
    setup: {
      stream(...[id, action, onEvent]: [string, string, typeof tell]) {
        sent.push(id, action)
        tell = onEvent
        return () => {}
      },
    },
  })
  act(() => root.render(<CliConnectorCard connector={{ ...app, mode: "cli" }} />))
  expect(text()).toBe("LLedgerNot installedBooks.Connect")
  await press("Connect")
  expect(sent).toEqual(["ledger", "connect"])
  act(() => tell({ type: "status", step: "install", state: "running", label: "Installing Ledger…" }))
  expect(text()).toContain("Setting up…")
  expect(text()).toContain("Installing Ledger…")
  act(() => tell({ type: "error", error: "No network." }))
  expect(text()).toContain("No network.")

  const guide = { steps: ["Open a terminal"], address: "https://example.com" }
  act(() => root.render(<CliConnectorCard connector={{ ...app, mode: "cli", guide }} />))
  await press("Set up")
  expect(text()).toContain("Open a terminal")
})

test("an app whose last account was removed can be connected again", async () => {
  vi.useFakeTimers() // after a sign-in the store goes on asking the server
  const connectors = { connect: async () => ({}), accounts: async () => ({ accounts: [] }) }
  vi.stubGlobal("pmr", { isDesktop: true, connectors })
  const setConnected = (ledger: boolean) =>
    act(async () => useAppStore.setState({ connectorStatus: ledger ? { ledger } : {} }))
  act(() => root.render(<RemoteConnectorCard connector={{ ...app, mode: "remote" }} />))
  await press("Connect")
  expect(text()).toContain("Waiting for sign-in…")
  await setConnected(true)
  await setConnected(false)
  expect(text()).toBe("LLedgerNot connectedBooks.Connect")
})

test("another account of an app is added, and made the default", async () => {
  vi.useFakeTimers()
  const linked = ["a"]
  let chosen = "a"
  const connectors = {
    connect: async () => linked.push("b"),
    accounts: async () => ({
      accounts: linked.map((id) => ({ connection_id: id, is_default: id === chosen, status: "ACTIVE" })),
    }),
    async setDefaultAccount(_app: string, id: string) {
      chosen = id
    },
  }
  vi.stubGlobal("pmr", { isDesktop: true, connectors })
  useAppStore.setState({ connectorStatus: { ledger: true } })
  await act(async () => root.render(<RemoteConnectorCard connector={{ ...app, mode: "remote" }} />))
  await press(" Add another account")
  await press("Connect")
  await act(() => vi.advanceTimersByTimeAsync(2000))
  expect(text()).toMatch(/Account 1Default.*Account 2Make default.*the new account will appear here/)
  await press("Make default")
  expect(text()).toMatch(/Account 1Make default.*Account 2Default/)
})

test("an app with a tool server is given its token, and says what went wrong", async () => {
  const answers = [{ ok: false, error: "Wrong token." }, { ok: true }]
  const row = { name: "ledger", detail: "", enabled: true, connected: true, tools: 1, transport: "http" }
  vi.stubGlobal("pmr", {
    isDesktop: true,
    mcp: {
      async add(_engine: string, server: McpServerInput) {
        sent.push(server)
        return answers.shift()
      },
      list: async () => ({ ok: true, servers: answers.length === 0 ? [row] : [] }),
    },
  })
  const server = { name: "ledger", url: "https://example.com/mcp" }
  const token = { variable: "LEDGER_TOKEN", address: "https://example.com/token", note: "Make a token first." }
  act(() => root.render(<McpConnectorCard connector={{ ...app, mode: "mcp", server, token }} />))
  for (const outcome of ["Wrong token.", "Ready · 1 tool available to your chats."]) {
    await press("Connect")
    const field = document.querySelector("input")!
    await act(async () => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(field, "t0ken")
      field.dispatchEvent(new Event("input", { bubbles: true }))
    })
    await act(async () => field.form?.requestSubmit())
    expect(text()).toContain(outcome)
  }
  expect(sent[0]).toEqual({ ...server, env: { LEDGER_TOKEN: "t0ken" } })
})
