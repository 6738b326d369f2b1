import { MotionGlobalConfig } from "framer-motion"
import { act, type ReactNode } from "react"
import { createRoot } from "react-dom/client"
import { expect, onTestFinished, test, vi } from "vitest"
import { FEATURES } from "../../../common/features.ts"
import type { Account } from "../../../common/records/account.ts"
import { useAppStore } from "../../state/store.ts"
import { ConfigureButton } from "./ConfigureButton.tsx"
import { PersonalModelImprovementCard } from "./PersonalModelImprovementCard.tsx"

MotionGlobalConfig.skipAnimations = true
FEATURES.vrel = true

const record = {
  id: "m1",
  slug: "vrel-1",
  family: "vrel-1",
  name: "Scribe",
  ready: true,
  items_new: 0,
  items_trained: 2,
}
const job = { id: "j2", status: "running", stage: "learning", pct: 40, created_at: new Date().toISOString() }
const answers: Record<string, unknown> = {
  vrelListModels: [record],
  vrelSleepReport: { job_id: "j1", items: [{ title: "House style" }], version: 3 },
  vrelJobs: { jobs: [job] },
  vrelSkills: { skills: [{ id: "s1", name: "Minutes", enabled: true, member_count: 2, sample_titles: [] }] },
}

/** Answers what the server is asked from then on. */
async function show(view: () => ReactNode): Promise<unknown[][]> {
  const asked: unknown[][] = []
  const api = async (method: string, ...args: unknown[]) => {
    asked.push([method, ...args])
    return { ok: true, data: answers[method] ?? {} }
  }
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.stubGlobal("pmr", { isDesktop: true, api })
  useAppStore.setState({ account: {} as Account })
  await useAppStore.getState().refreshVrel()
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  onTestFinished(() => act(() => root.unmount()))
  await act(async () => root.render(view()))
  return asked
}

const rowOf = (id: string) => useAppStore.getState().models.find((row) => row.id === id)!

const text = () => document.body.textContent
const press = (label: string) =>
  act(async () => [...document.querySelectorAll("button")].find((one) => one.textContent?.startsWith(label))!.click())

test("the menu tells what a model has learned, teaches it, stops its improvement and leads to its settings", async () => {
  const asked = await show(() => <ConfigureButton row={rowOf(record.slug)} />)
  await press("Configure")
  expect(text()).toMatch(/While you slept.*Learning….*Has learned from 2 things you shared.*Minutes/)
  expect(text()).not.toContain("This keeps going on its own")
  await press("Dismiss")
  await press("Stop")
  expect(text()).toMatch(/^ConfigureImprovement stopped/)

  const picker = document.querySelector("input[type=file]")!
  Object.defineProperty(picker, "files", { value: [new File(["Be brief."], "Rules.MD")] })
  await act(async () => void picker.dispatchEvent(new Event("change", { bubbles: true })))
  await press("Improve now")
  expect(asked).toContainEqual(["vrelAddCorpus", { title: "Rules.MD", text: "Be brief." }, null, "vrel-1", "m1"])
  expect(asked).toContainEqual(["vrelImproveNow", null, "vrel-1", "m1"])

  await press("All model settings")
  expect(useAppStore.getState()).toMatchObject({ nav: "memory", vrelToOpen: "m1" })
})

test("a family that was never used is offered, and its chat goes on with the model that the server makes", async () => {
  vi.stubGlobal("pmr", { isDesktop: true, api: async () => ({ ok: true, data: [] }) })
  useAppStore.setState({ account: {} as Account })
  await useAppStore.getState().refreshVrel()
  expect(rowOf("vrel-2")).toMatchObject({ name: "Vrel 2", isVrel: true })
  const chatId = useAppStore.getState().createChat(null, { model: "vrel-2" })

  const made = { ...record, slug: "vrel-2-ada", family: "vrel-2", name: "Ada's" }
  const api = async (method: string) =>
    method === "vrelListModels" ? { ok: true, data: [made] } : { ok: false, error: "None." }
  vi.stubGlobal("pmr", { isDesktop: true, api })
  await useAppStore.getState().refreshVrel()
  expect(useAppStore.getState().chats[chatId]?.model).toBe("vrel-2-ada")
  expect([rowOf("vrel-2-ada").name, rowOf("vrel-1").name, rowOf("vrel-2")]).toEqual(["Ada's", "Vrel 1.0", undefined])

  // At the next start the server is away.
  vi.stubGlobal("pmr", { isDesktop: true, api: async () => ({ ok: false, error: "Away." }) })
  useAppStore.setState({ models: [] })
  await useAppStore.getState().refreshVrel()
  expect(rowOf("vrel-2-ada").name).toBe("Vrel 2")
})

test("the full-size card says that an improvement outlasts the application", async () => {
  await show(() => <PersonalModelImprovementCard family="vrel-1" modelId="m1" />)
  expect(text()).toContain("This keeps going on its own — closing the app won't interrupt it.")
})
