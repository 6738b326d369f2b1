import { assert, test } from "vitest"
import { readLaunch, userDataName } from "./launch.ts"

const cases = [
  ["nothing asked for", [], {}, "Pelmora React"],
  ["a profile name is cleaned", ["--pmr-profile=Team A/B!"], { profile: "Team AB" }, "Pelmora React Profile Team AB"],
  ["and cut to 24 characters", [`--pmr-profile=${"x".repeat(30)}`], { profile: "x".repeat(24) }, undefined],
  ["a name without letters is a normal run", ["--pmr-profile=%%%"], { profile: "" }, "Pelmora React"],
  [
    "a harness run keeps its own folder",
    ["--pmr-harness", "--pmr-profile=x"],
    { profile: "x", harness: { port: 8377, show: false } },
    "Pelmora React Harness",
  ],
  ["showing the window is a harness run", ["--pmr-harness-show"], { harness: { port: 8377, show: true } }, undefined],
  [
    "the port may stand in a second flag",
    ["--pmr-harness-show", "--pmr-harness=9000"],
    { harness: { port: 9000, show: true } },
    undefined,
  ],
  ["a port that is no number", ["--pmr-harness=abc"], { harness: { port: 8377, show: false } }, undefined],
  ["a tile in capitals", ["--pmr-tile=LEFT"], { tile: "left" }, undefined],
  ["an unknown tile", ["--pmr-tile=top"], { tile: null }, undefined],
] as const

for (const [name, args, expected, folder] of cases) {
  test(name, () => {
    const launch = readLaunch(args, {})
    assert.deepInclude(launch, expected)
    if (folder) assert.equal(userDataName(launch), folder)
  })
}

test("only the value 1 makes a development run", () => {
  assert.isTrue(readLaunch([], { PMR_DEV: "1" }).isDev)
  assert.isFalse(readLaunch([], { PMR_DEV: "true" }).isDev)
})
