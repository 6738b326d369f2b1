import { expect, test } from "vitest"
import { fakeModel } from "../../test/page/fakeModel.ts"
import { useAppStore } from "./store.ts"

test("the page runs what is due only while all chats are there and somebody is signed in", () => {
  const offers: unknown[] = []
  const ready = async (canRun: unknown) => {
    offers.push(canRun)
    return { ok: true as const }
  }
  fakeModel([], { routines: { ready } as never })
  const auth = { ...useAppStore.getState().auth, status: "signedIn" as const }
  useAppStore.setState({ routinesLoaded: true, comingChatIds: ["late"] })
  useAppStore.setState({ auth })
  useAppStore.setState({ comingChatIds: [] })
  useAppStore.setState({ routines: [] })
  useAppStore.setState({ auth: { ...auth, status: "signedOut" } })
  expect(offers).toEqual([true, false])
})
