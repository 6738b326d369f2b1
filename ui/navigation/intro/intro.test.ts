import { assert, test } from "vitest"
import type { WelcomeActions } from "./conciergeTools.ts"
import { runWelcomeTool } from "./conciergeTools.ts"
import { guessAccent } from "./guessAccent.ts"
import { nameIn } from "./runScriptedWelcome.ts"

const colours = [
  ["something like #ff8800, a warm blue", "#ff8800"],
  ["the ocean, but teal", "#2DD4BF"],
  ["I am bored", "#F87171"],
  ["whatever", "#8B7CF6"],
] as const
for (const [answer, hex] of colours) test(`"${answer}" means ${hex}`, () => assert.equal(guessAccent(answer).hex, hex))

test("a name is what is left of the sentence around it", () => {
  const answers = ["call me Boss, please", "I'm Ada", "I am Ada", "My name is Grace Hopper", "Lin!", "..."]
  assert.deepEqual(answers.map(nameIn), ["Boss", "Ada", "Ada", "Grace", "Lin", "friend"])
})

const stop = (id: string) => ({ id, headline: "Head", story: "Story" })
const calls: readonly (readonly [name: string, args: unknown, result: string, done: string])[] = [
  ["set_accent", { hex: "ff8800", name: "x" }, "ERROR: hex must be #RRGGBB. Call set_accent again.", ""],
  ["set_accent", { hex: " #ff8800 " }, "Done — the whole app is now tinted your color (#ff8800).", "accent #ff8800"],
  ["set_name", { name: " " }, "ERROR: name is required.", ""],
  ["show_tour", { stops: ["sessions", "nowhere", "library"].map(stop) }, "ERROR: give 4–6 stops", ""],
  ["show_tour", { stops: Array(7).fill(stop("memory")) }, "The tour is staged — 6 stops", "tour 6"],
  ["format_disk", {}, "ERROR: unknown tool format_disk.", ""],
]
for (const [name, args, expected, done] of calls) {
  test(`${name} ${JSON.stringify(args).slice(0, 40)} answers "${expected.slice(0, 30)}…"`, () => {
    let seen = ""
    const actions: WelcomeActions = {
      setAccent: (hex) => (seen = `accent ${hex}`),
      setName: (given) => (seen = `name ${given}`),
      saveProfile: () => (seen = "profile"),
      showTour: ({ length }) => (seen = `tour ${length}`),
      finish: () => (seen = "end"),
    }
    const { result, finished } = runWelcomeTool({ id: "1", name, arguments: JSON.stringify(args) }, actions)
    assert.include(result, expected)
    assert.equal(seen, done)
    assert.isFalse(finished)
  })
}
