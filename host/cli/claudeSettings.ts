import { mkdir, readFile, realpath, stat } from "node:fs/promises"
import { dirname, join } from "node:path"
import { isRecord, parseJson, recordOf } from "../../common/json.ts"
import { isMissing } from "../files/jsonFile.ts"
import { writeAtomic } from "../files/writeAtomic.ts"

/** Claude Code's fast mode, which is a setting of the whole program and has no option on its command line. */
export async function getFastMode(home: string): Promise<boolean> {
  const text = await readFile(claudeSettingsFile(home), "utf8").catch(() => "")
  return Boolean(recordOf(parseJson(text)).fastMode)
}

/** Changes this one setting, if the file can be understood. Answers what is in force afterwards. */
export async function setFastMode(home: string, on: boolean): Promise<boolean> {
  try {
    await mkdir(dirname(claudeSettingsFile(home)), { recursive: true })
    // Some keep their settings elsewhere and link to them, and the rights of the file are theirs too.
    const file = await realpath(claudeSettingsFile(home)).catch(() => claudeSettingsFile(home))
    const text = await readFile(file, "utf8").catch((error) => {
      if (isMissing(error)) return "{}"
      throw error
    })
    const settings = parseJson(text)
    if (!isRecord(settings)) return getFastMode(home)
    const mode = await stat(file).then(
      (found) => found.mode & 0o777,
      () => 0o600,
    )
    await writeAtomic(file, JSON.stringify({ ...settings, fastMode: on }, null, 2), { mode })
    return on
  } catch {
    return getFastMode(home)
  }
}

const claudeSettingsFile = (home: string) => join(home, ".claude/settings.json")
