import type { AppRecord, AppRecords } from "../../common/records/apps.ts"
import { callServer } from "./callServer.ts"

const RECORDS_PER_CALL = 500

/** Every record of a collection, which the server only gives in pages. */
export async function allAppRecords(appId: string, collection: string): Promise<AppRecords> {
  const records: AppRecord[] = []
  for (;;) {
    const page = await callServer("appListData", appId, collection, RECORDS_PER_CALL, records.length)
    records.push(...page.records)
    if (!page.more || page.records.length === 0) return { records, more: false }
  }
}
