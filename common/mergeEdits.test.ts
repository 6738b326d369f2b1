import { expect, test } from "vitest"
import { type KnownForm, mergeEdits } from "./mergeEdits.ts"

const step = (id: string, prompt: string) => ({ id, prompt })
const base = {
  name: "Notes",
  prompt: "Read the news",
  typed: ["", "Blue"],
  folder: "/work" as string | undefined,
  model: "a",
  runCount: 1,
  steps: [step("1", "One"), step("2", "Two"), step("3", "Three")],
}

const cases: readonly [string, Partial<typeof base>, Partial<typeof base>, Partial<typeof base>][] = [
  ["what only others have saved comes along", { runCount: 2 }, { prompt: "Typing" }, { prompt: "Typing", runCount: 2 }],
  ["a field that was emptied stays empty", { runCount: 2 }, { folder: undefined }, { runCount: 2, folder: undefined }],
  [
    "a text that both have changed keeps the words of both",
    { prompt: "Read the local news" },
    { prompt: "Read the news aloud" },
    { prompt: "Read the local news aloud" },
  ],
  [
    "a text that goes on from the saved one is not written twice",
    { prompt: "Read the news.\n\nAloud" },
    { prompt: "Read the news.\n\nAloud, please" },
    { prompt: "Read the news.\n\nAloud, please" },
  ],
  [
    "a paragraph that is being begun stays where it is, before what others have added",
    { prompt: "Read the news\n\nSources" },
    { prompt: "Read the news\n\nS" },
    { prompt: "Read the news\n\nS\n\nSources" },
  ],
  [
    "so do its blank lines alone",
    { prompt: "Read the news\n\nSources" },
    { prompt: "Read the news\n\n" },
    { prompt: "Read the news\n\n\n\nSources" },
  ],
  ["answers keep their places", { typed: ["Yes", "Blue"] }, { typed: ["", "Red"] }, { typed: ["Yes", "Red"] }],
  ["a name stays one line", { name: "Minutes" }, { name: "Papers" }, { name: "Papers Minutes" }],
  ["two choices: the form shows the saved one", { model: "b" }, { model: "c" }, { model: "b" }],
  [
    "steps are told apart by their ids",
    { steps: [step("1", "One"), step("new", "Theirs"), step("2", "Two, by them"), step("3", "Three")] },
    { steps: [step("3", "Three"), step("1", "One, by us"), step("2", "Two")] },
    { steps: [step("3", "Three"), step("1", "One, by us"), step("new", "Theirs"), step("2", "Two, by them")] },
  ],
  [
    "a removed step goes, unless the other has worked on it",
    { steps: [step("1", "One")] },
    { steps: [step("1", "One"), step("2", "Two, by us"), step("3", "Three")] },
    { steps: [step("1", "One"), step("2", "Two, by us")] },
  ],
]

test.each(cases)("%s", (_rule, theirs, ours, expected) => {
  expect(mergeEdits(base, { ...base, ...theirs }, { ...base, ...ours })).toEqual({ ...base, ...expected })
})

test("blank lines that a file has dropped stay in the form", () => {
  const typed = { ...base, prompt: "Read the news\n\n" }
  expect(mergeEdits(typed, base, typed)).toEqual(typed)
})

test("a form says of each of its texts what becomes of it", () => {
  const known: KnownForm<typeof base> = {}
  // @ts-expect-error: of this one it does not
  const unknown: KnownForm<{ stanzas: readonly { verse: string }[] }> = {}
  expect(known).toEqual(unknown)
})
