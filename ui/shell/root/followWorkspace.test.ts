import { assert, test } from "vitest"
import type { Account } from "../../../common/records/account.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { Settings } from "../../../common/records/settings.ts"
import { useAppStore } from "../../state/store.ts"
import { followWorkspace } from "./followWorkspace.ts"

const firstState = useAppStore.getState()
const accountOf = (org: object) => ({ id: "u", email: "u@x.example", orgConfig: org }) as Account

const accents: readonly [name: string, settings: Partial<Settings>, accent: string, isOwn: boolean | undefined][] = [
  ["replaces the default", {}, "#E5728A", undefined],
  ["leaves a colour that the user picked", { accent: "#B8A4FF", accentUserSet: true }, "#B8A4FF", true],
  ["replaces a colour of unknown origin", { accent: "#B8A4FF" }, "#E5728A", undefined],
  [
    "counts a colour as picked when the team's was once taken over",
    { accent: "#B8A4FF", orgAccentSeeded: ["team"] },
    "#B8A4FF",
    true,
  ],
]

for (const [name, settings, accent, isOwn] of accents) {
  test(`the team's accent ${name}`, () => {
    useAppStore.setState({ ...firstState, settings: { ...firstState.settings, ...settings } })
    const stop = followWorkspace()
    useAppStore.setState({ account: accountOf({ branding: { accent: "#E5728A" } }) })
    stop()
    const after = useAppStore.getState().settings
    assert.deepEqual([after.accent, after.accentUserSet], [accent, isOwn])
  })
}

test("a tab that the team switches off is left at once", () => {
  useAppStore.setState({ ...firstState, nav: "library" })
  const stop = followWorkspace()
  useAppStore.setState({ account: accountOf({ disabledTabs: ["library", "settings"] }) })
  assert.equal(useAppStore.getState().nav, "sessions")
  useAppStore.setState({ nav: "settings" })
  stop()
  assert.equal(useAppStore.getState().nav, "settings", "settings always stay")
})

test("the panel beside the desktop stays when the turn ends with a question for a sign-in", async () => {
  for (const [skipped, stays] of [
    [false, true],
    [true, false],
  ]) {
    const card = { kind: "signin", request: { service: "Bank", username: true }, skipped }
    const chat = { id: "c", messages: [{ id: "m", role: "assistant", segments: [card] }] } as unknown as Chat
    const ui = { ...firstState.ui, companion: true, companionChatId: "c" }
    useAppStore.setState({ ...firstState, ui, chats: { c: chat }, streaming: { c: true } })
    const stop = followWorkspace()
    useAppStore.setState({ streaming: { c: false } })
    stop()
    await new Promise((resolve) => setTimeout(resolve))
    assert.equal(useAppStore.getState().ui.companion, stays)
  }
})
