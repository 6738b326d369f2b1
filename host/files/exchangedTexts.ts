import { createHash } from "node:crypto"
import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import { parseJson, recordOf, textOf } from "../../common/json.ts"
import type { ExchangedText } from "../../common/records/cloudDocuments.ts"
import { isMissing } from "./jsonFile.ts"
import { writeAtomic } from "./writeAtomic.ts"

/** For each document and note that has a cloud copy, the text from which both have gone on. */
export function createExchangedTexts(folder: string) {
  const fileOf = (key: string) => join(folder, `${createHash("sha256").update(key).digest("hex")}.json`)
  return {
    async get(key: string): Promise<ExchangedText | null> {
      const stored = await readFile(fileOf(key), "utf8").catch((error) =>
        isMissing(error) ? "" : Promise.reject(error),
      )
      const { cloudId, text, facts, updatedAt } = recordOf(parseJson(stored))
      if (typeof text !== "string") return null
      return { cloudId: textOf(cloudId), text, facts: textOf(facts), updatedAt: textOf(updatedAt) || undefined }
    },
    put: (key: string, exchanged: ExchangedText) => writeAtomic(fileOf(key), JSON.stringify(exchanged)),
    drop: (key: string) => rm(fileOf(key), { force: true }),
  }
}
