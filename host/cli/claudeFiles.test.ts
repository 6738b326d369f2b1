import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, assert, beforeEach, test } from "vitest"
import type { httpFetch } from "../http.ts"
import { getFastMode, setFastMode } from "./claudeSettings.ts"
import { ensurePmrSkill, refreshPmrSkillFromRemote } from "./skills.ts"

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "pelmora-home-"))
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

const inHome = (path: string) => join(home, ".claude", path)

test("fast mode changes nothing else in the user's settings", async () => {
  assert.isFalse(await getFastMode(home))
  assert.isTrue(await setFastMode(home, true))
  assert.equal(readFileSync(inHome("settings.json"), "utf8"), '{\n  "fastMode": true\n}')

  writeFileSync(inHome("settings.json"), '{"theme":"dark","fastMode":true,"env":{"A":"1"}}')
  assert.isFalse(await setFastMode(home, false))
  const written = readFileSync(inHome("settings.json"), "utf8")
  assert.equal(written, JSON.stringify({ theme: "dark", fastMode: false, env: { A: "1" } }, null, 2))
  assert.equal(statSync(inHome("settings.json")).mode & 0o777, 0o600)

  writeFileSync(inHome("settings.json"), "{ // mine")
  assert.isFalse(await setFastMode(home, true))
  assert.equal(readFileSync(inHome("settings.json"), "utf8"), "{ // mine")
})

test("skills are written once, and again when they have changed", async () => {
  const names = ["pelmora", "pelmora-design", "pelmora-playable", "pelmora-world"]
  assert.sameMembers([...(await ensurePmrSkill(home)).written], names)
  const before = statSync(inHome("skills/pelmora/SKILL.md")).mtimeMs
  assert.deepEqual(await ensurePmrSkill(home), { written: [] })
  assert.equal(statSync(inHome("skills/pelmora/SKILL.md")).mtimeMs, before)
  writeFileSync(inHome("skills/pelmora/SKILL.md"), "old")
  assert.deepEqual(await ensurePmrSkill(home), { written: ["pelmora"] })
  rmSync(inHome("skills/pelmora-world"), { recursive: true })
  writeFileSync(inHome("skills/pelmora-world"), "in the way")
  assert.deepEqual(await ensurePmrSkill(home), { written: [], error: "pelmora-world" })
})

const skill = (bytes: number) => "---\nname: x\n Description : y\n---\n".padEnd(bytes, "z")
const ADDRESS = "https://example.com/skill"
const fetched: readonly (readonly [string, string, ResponseInit, RegExp | null])[] = [
  [ADDRESS, skill(65_536), {}, null],
  [ADDRESS, skill(65_537), {}, /too large/],
  [ADDRESS, "---\nname: x\n---\ndescription: y", {}, /failed validation/],
  [ADDRESS, "", { status: 301 }, /^http 301$/],
  ["http://example.com/skill", skill(100), {}, /refusing non-https/],
  ["skill", skill(100), {}, /^bad url$/],
]

for (const [address, text, init, refusal] of fetched) {
  test(`a skill of ${text.length} characters from ${address} is ${refusal ? `refused: ${refusal}` : "taken over"}`, async () => {
    mkdirSync(inHome("skills/pelmora"), { recursive: true })
    writeFileSync(inHome("skills/pelmora/SKILL.md"), "shipped")
    const fetch = (async () => new Response(text, init)) as unknown as typeof httpFetch
    const outcome = await refreshPmrSkillFromRemote(home, address, fetch).catch((error: Error) => error.message)
    if (refusal) assert.match(String(outcome), refusal)
    else assert.isTrue(outcome)
    assert.equal(readFileSync(inHome("skills/pelmora/SKILL.md"), "utf8"), refusal ? "shipped" : text)
  })
}
