import { afterEach, assert, beforeEach, describe, expect, test, vi } from "vitest"
import type { ArtifactCaptureOptions } from "../../common/bridge/docHost.ts"
import { recordOf } from "../../common/json.ts"
import type { ChatArtifact } from "../../common/records/chat.ts"
import type { LibraryEntry } from "../../common/records/library.ts"
import { hasAccessClass, pathNamesOf } from "../../common/tools/access.ts"
import { pageTools } from "../engine/tools/registry.ts"
import { type AppSpaceContext, appSpaceTools } from "./appSpace.ts"
import { brainTools } from "./brain.ts"
import { runViewArtifact } from "./viewArtifact.ts"

// The account's server: what it was asked, and what it answers.
const asked: unknown[][] = []
let answers: Record<string, unknown> = {}
beforeEach(() => {
  asked.length = 0
  answers = {}
  const api = async (method: string, ...args: unknown[]) => {
    asked.push([method, ...args])
    const data = answers[method]
    return data === undefined ? { ok: false, error: "No such thing.", status: 404 } : { ok: true, data }
  }
  vi.stubGlobal("pmr", { api })
})
afterEach(() => vi.unstubAllGlobals())

const answerOf = (result: { result?: string } | undefined) => JSON.parse(result?.result ?? "null")

describe("Company Brain", () => {
  const teams = [{ id: "org", name: "Meier" }]
  const [team, personal] = [
    { brainOrgId: "org", teams },
    { brainOrgId: null, teams },
  ]
  const entry = { id: "b1", title: "Refunds", kind: "policy", tags: [], content: "x".repeat(500), status: "active" }

  test("a search answers excerpts and counts as no reading", async () => {
    answers = { brainSearch: { entries: [entry, entry] } }
    const found = answerOf(await brainTools.run("brain_search", { query: "refund", limit: 1 }, team))
    assert.equal(found.entries[0].excerpt.length, 300)
    assert.equal(found.count, 1)
    assert.match(found.more, /^More entries match/)
    const all = answerOf(await brainTools.run("brain_search", { query: "refund", limit: 99 }, team))
    assert.notProperty(all, "more")
    assert.deepEqual(asked.at(-1), ["brainSearch", "refund", "org", 21])
    assert.notProperty(all, "note")
    answers = { brainSearch: { entries: [] } }
    assert.notProperty(answerOf(await brainTools.run("brain_search", { query: "refund" }, team)), "note")
    const none = answerOf(await brainTools.run("brain_search", { query: "refund rules" }, team))
    assert.match(none.note, /^No entry holds all of these words/)
  })

  test("an entry is read by its exact title, and that is counted", async () => {
    answers = { brainList: { entries: [{ ...entry, id: "b0", title: "Refunds abroad" }, entry] }, brainGet: entry }
    assert.equal(answerOf(await brainTools.run("brain_read", { title: "refunds" }, personal)).id, "b1")
    assert.deepEqual(asked.at(-1), ["brainGet", "b1", true])
    const { error } = answerOf(await brainTools.run("brain_read", { title: "Refund" }, personal))
    assert.match(error, /^No entry is called "Refund" in .+ The brain of “Meier” is another one/)
  })

  test("what is saved stays a draft, unless active is asked for", async () => {
    answers = { brainCreate: { ...entry, status: "draft" } }
    const args = { title: "Refunds", content: "x", kind: "policy" }
    const saved = answerOf(await brainTools.run("brain_save", args, personal))
    assert.match(saved.note, /approve it on the Memory page/)
    assert.notProperty(saved, "another")
    assert.deepInclude(asked[0]?.[1], {
      org_id: null,
      status: "draft",
      sources: [{ type: "chat", label: "captured from a chat" }],
    })
  })

  test("what is saved beside an approved entry of its title is told so", async () => {
    answers = { brainCreate: entry, brainList: { entries: [entry, { ...entry, id: "b0", title: "refunds" }] } }
    const args = { title: "Refunds", content: "x", kind: "policy" }
    assert.match(answerOf(await brainTools.run("brain_save", args, team)).another, /exists already, and stays/)
  })

  test("what is saved for everyone is told so only of a team's brain", async () => {
    const args = { title: "Refunds", content: "x", kind: "policy", status: "active" }
    answers = { brainCreate: { ...entry, org_id: null } }
    expect(answerOf(await brainTools.run("brain_save", args, personal))).toMatchObject({
      note: "Saved. Only the user can find it.",
      other_brains: expect.stringContaining("Memory → Brain"),
    })
    answers = { brainCreate: { ...entry, org_id: "org" } }
    const saved = answerOf(await brainTools.run("brain_save", args, team))
    assert.deepInclude(saved, { note: "Saved. Everyone in the team can find it.", brain: "of the team “Meier”" })
    assert.notProperty(saved, "other_brains")
  })

  test("other tools are somebody else's", async () => {
    assert.isUndefined(await brainTools.run("read_file", {}, personal))
  })
})

describe("app spaces", () => {
  const document = (id: string) => ({ id, title: "Orders", kind: "html", createdAt: 1 }) as LibraryEntry
  const copies = new Map<string, string>()
  const context: AppSpaceContext = {
    library: [document("d1")],
    cloudCopyOf: (id) => copies.get(id),
    upload: async (id) => {
      copies.set(id, "c1")
      return { ok: true }
    },
    reload: async () => {},
  }

  test("a document gets its copy on the server, then its app", async () => {
    answers = { appProvision: { id: "a1", collections: ["orders"], connectors: [] } }
    const args = { document: "orders", collections: ["orders"] }
    assert.deepInclude(answerOf(await appSpaceTools.run("set_up_app_space", args, context)), { ok: true, app_id: "a1" })
    assert.deepEqual(asked, [["appProvision", { document_id: "c1", collections: ["orders"], connectors: [] }]])
  })

  test("without an app the model is told what to do first", async () => {
    const answer = answerOf(await appSpaceTools.run("read_app_data", { document: "d1" }, context))
    assert.equal(answer.error, "This document has no app space yet. Call set_up_app_space first.")
    const unknown = answerOf(await appSpaceTools.run("read_app_data", { document: "Bills" }, context))
    assert.equal(unknown.error, 'No Library document matches "Bills".')
  })

  test("of two documents with one title none is taken on a guess, and one that others share is found in the cloud", async () => {
    answers = { appForDoc: { id: "a1" }, listAutomationDocs: { documents: [{ id: "c7", title: "Shifts" }] } }
    const library = [document("d2"), ...context.library]
    const read = (document: string) => appSpaceTools.run("read_app_data", { document }, { ...context, library })
    copies.set("d2", "c2")
    assert.match(answerOf(await read("Orders")).error, /matches 2 documents .*id d2, .*id d1, /)
    // Only this one can have records.
    copies.delete("d2")
    assert.isTrue(answerOf(await read("Orders")).ok)
    assert.deepEqual(asked, [["appForDoc", "c1"]])
    assert.isTrue(answerOf(await read("shifts")).ok)
    assert.deepEqual(asked.at(-1), ["appForDoc", "c7"])

    answers = {
      listAutomationDocs: {
        documents: [
          { id: "c1", title: "Orders" },
          { id: "c8", title: "Orders" },
        ],
      },
    }
    assert.match(answerOf(await read("Orders")).error, /no app space yet.* another one of that title, c8/)
  })

  test("a schedule carries only the fields of its kind", async () => {
    answers = { appForDoc: { id: "a1" }, appSetHandler: {}, appClearHandler: {} }
    const args = { document: "d1", instructions: "Count", schedule_type: "daily", at_hour: 9, weekdays: [2] }
    assert.isTrue(answerOf(await appSpaceTools.run("schedule_app", args, context)).scheduled)
    assert.hasAllKeys(asked.at(-1)?.[2], [
      "instructions",
      "enabled",
      "timezone",
      "schedule_type",
      "at_hour",
      "at_minute",
    ])
    assert.match(answerOf(await appSpaceTools.run("schedule_app", { ...args, at_hour: 25 }, context)).error, /0 to 23/)
    assert.isFalse(answerOf(await appSpaceTools.run("schedule_app", { document: "d1", off: true }, context)).scheduled)
  })
})

describe("view_artifact", () => {
  const artifact = { createdAt: 0, version: 1, source: "x" }
  const artifacts: ChatArtifact[] = [
    { ...artifact, id: "a", title: "Board", kind: "react", data: { n: 1 } },
    { ...artifact, id: "b", title: "Page", kind: "html" },
    { ...artifact, id: "c", title: "Report", kind: "doc" },
  ]
  const capture = vi.fn(async ({ width }: ArtifactCaptureOptions) => ({
    ok: true as const,
    dataUrl: "data:image/png;base64,",
    width,
    height: 700,
    truncated: false,
  }))

  test("takes the latest that can be drawn, or the one that is named", async () => {
    const latest = await runViewArtifact({ width: 5000 }, artifacts, capture)
    assert.deepInclude(answerOf(latest), { ok: true, artifact: "Page", rendered: "1600×700" })
    assert.lengthOf(latest.images ?? [], 1)
    const again = [...artifacts, { ...artifacts[0]!, id: "d" }]
    assert.equal(answerOf(await runViewArtifact({ artifact_id: "board v2" }, again, capture)).artifact, "Board v2")
    assert.equal(answerOf(await runViewArtifact({ artifact_id: "board" }, artifacts, capture)).artifact, "Board")
    assert.deepEqual(capture.mock.lastCall?.[0], { kind: "react", source: "x", width: 900, data: { n: 1 } })
    const saved = {
      ...artifact,
      id: "e",
      title: "Sales",
      kind: "doc",
      docKind: "html",
      docId: "d1",
      source: "",
    } as const
    await runViewArtifact({}, [...artifacts, saved], capture, async (id) => `page of ${id}`)
    assert.deepEqual(capture.mock.lastCall?.[0], { kind: "html", source: "page of d1", width: 900 })
  })

  test.each([
    [{ artifact_id: "Chart" }, artifacts, 'No artifact matches "Chart". Available: "Board" (a), "Page" (b).'],
    [{}, [], "No interactive artifact has been created in this chat yet — there is nothing to view."],
  ])("%j is answered with what there is", async (args, given, error) => {
    assert.deepEqual(answerOf(await runViewArtifact(args, given, capture)), { ok: false, error })
  })
})

test("every tool of the page says in common/tools/access.ts what it may do, or it would run without asking", () => {
  const schemas = pageTools.flatMap((family) => family.schemas.map((schema) => schema.function))
  const names = schemas.map(({ name }) => name)
  assert.includeMembers(names, ["ask_user", "browser_act", "write_routine"])
  assert.deepEqual(
    names.filter((name) => !hasAccessClass(name)),
    [],
  )
  const withPath = schemas.filter(({ parameters }) => "path" in recordOf(parameters.properties))
  assert.deepEqual(
    withPath.map(({ name }) => name).filter((name) => !pathNamesOf(name)),
    [],
    "These need `paths` there too, or they leave the working folder without asking",
  )
})
