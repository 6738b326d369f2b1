import { readdir, readFile } from "node:fs/promises"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { messageOf } from "../../common/failure.ts"
import { writeAtomic } from "../files/writeAtomic.ts"
import { httpFetch } from "../http.ts"
import { shippedFile } from "../shippedFile.ts"

const MAIN_SKILL = "pelmora"
const SKILL_MAX_BYTES = 65_536
const FETCH_LIMIT_MS = 8000

interface InstalledSkills {
  /** Those that were missing or different. */
  readonly written: readonly string[]
  /** Those that failed, or why there are none. */
  readonly error?: string
}

/**
 * Puts the application's skills into Claude Code's folder, where it finds them in every session and every folder, so
 * that an agent that was started by hand knows of the application.
 */
export async function ensurePmrSkill(home: string): Promise<InstalledSkills> {
  const pmrSkillsSourceDir = fileURLToPath(shippedFile("mcp/skills"))
  let names: readonly string[]
  try {
    names = (await readdir(pmrSkillsSourceDir, { withFileTypes: true })).flatMap((entry) =>
      entry.isDirectory() ? entry.name : [],
    )
  } catch (error) {
    console.warn("[pmr-skill] no bundled skills found:", messageOf(error))
    return { written: [], error: messageOf(error) }
  }
  const written: string[] = []
  const failed: string[] = []
  for (const name of names) {
    try {
      if (await writePmrSkill(home, name, await readFile(join(pmrSkillsSourceDir, name, "SKILL.md"), "utf8")))
        written.push(name)
    } catch (error) {
      console.warn("[pmr-skill]", name, "install failed:", messageOf(error))
      failed.push(name)
    }
  }
  return { written, ...(failed.length > 0 && { error: failed.join(", ") }) }
}

/** Takes over the newest wording of the main skill. Answers whether it was another one; throws why it was refused. */
export async function refreshPmrSkillFromRemote(home: string, address: string, fetch = httpFetch): Promise<boolean> {
  if (!URL.canParse(address)) throw new Error("bad url")
  // What stands in it steers agents in all of the user's folders.
  if (new URL(address).protocol !== "https:") throw new Error("refusing non-https skill source")
  const answer = await fetch(address, { redirect: "manual", timeoutMs: FETCH_LIMIT_MS })
  if (answer.status !== 200) {
    await answer.body?.cancel()
    throw new Error(`http ${answer.status}`)
  }
  const pieces: Uint8Array[] = []
  let bytes = 0
  for await (const piece of answer.body ?? []) {
    bytes += piece.length
    if (bytes > SKILL_MAX_BYTES) throw new Error("remote skill is too large")
    pieces.push(piece)
  }
  const text = Buffer.concat(pieces).toString("utf8")
  if (!looksLikeSkill(text)) throw new Error("remote skill failed validation — keeping bundled copy")
  return writePmrSkill(home, MAIN_SKILL, text)
}

const looksLikeSkill = (text: string): boolean =>
  /^\s*description\s*:/im.test(/^---\r?\n([\s\S]*?)\r?\n---/.exec(text.trim())?.[1] ?? "")

/** An unchanged file is left alone, because running sessions watch it. */
async function writePmrSkill(home: string, name: string, text: string): Promise<boolean> {
  const pmrSkillDest = join(home, ".claude/skills", name, "SKILL.md")
  if ((await readFile(pmrSkillDest, "utf8").catch(() => null)) === text) return false
  await writeAtomic(pmrSkillDest, text)
  return true
}
