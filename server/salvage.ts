import BetterSqlite from "better-sqlite3"
import type { Database } from "./database.ts"

/** When a damaged file was replaced, and whether accounts may have been lost with it. */
export const damageTable = `
  create table if not exists damage (at integer not null, accounts_lost integer not null);
  create table if not exists lost_documents (at integer not null);
`
const TOLD_FOR_MS = 30 * 86_400_000

type Row = Readonly<Record<string, string | number | null | Uint8Array>>

/** Brings what can be read of a damaged file into a new one. */
export function salvage(damagedFile: string, database: Database, now: number): void {
  const lost = new Set<string>()
  let old: BetterSqlite.Database | undefined
  try {
    old = new BetterSqlite(damagedFile)
    const tables = database
      .all<{ name: string }>("select name from sqlite_schema where type = 'table'")
      .map(({ name }) => name)
      .filter((name) => !["change_counter", "damage", "lost_documents"].includes(name))
    // Rows may come before those that they belong to.
    database.define("pragma foreign_keys = off")
    for (const table of tables) if (!copyTable(old, database, table)) lost.add(table)
    removeOrphans(database, tables)
  } catch {
    for (const table of ["accounts", "documents"]) lost.add(table) // nothing can be read
  } finally {
    database.define("pragma foreign_keys = on")
    old?.close()
  }
  database.insert("damage", { at: now, accounts_lost: Number(lost.has("accounts")) })
  // They go with their owner's account, and their texts may lie in the table of their changes.
  if (["accounts", "documents", "document_updates"].some((table) => lost.has(table)))
    database.insert("lost_documents", { at: now })
}

/** From both ends, since the rows behind a damaged place are as good as those before it. True when all could be read. */
function copyTable(old: BetterSqlite.Database, database: Database, table: string): boolean {
  const known = new Set(database.all<{ name: string }>(`pragma table_info("${table}")`).map(({ name }) => name))
  const copy = (order: string): boolean => {
    try {
      for (const row of old.prepare<[], Row>(`select * from "${table}" ${order}`).iterate()) {
        const values = Object.entries(row).filter(([column]) => known.has(column))
        const columns = values.map(([column]) => `"${column}"`).join(", ")
        const places = values.map(() => "?").join(", ")
        const sql = `insert or ignore into "${table}" (${columns}) values (${places})`
        database.run(sql, ...values.map(([, value]) => value))
      }
      return true
    } catch {
      return false
    }
  }
  return database.transaction(() => {
    if (copy("")) return true
    copy("order by rowid desc")
    return false
  })
}

/** What belonged to a row that is gone, and what belonged to that. */
function removeOrphans(database: Database, tables: readonly string[]): void {
  const links = tables.flatMap((table) =>
    database
      .all<{ from: string; table: string; to: string | null }>(`pragma foreign_key_list("${table}")`)
      .map(
        (link) =>
          `delete from "${table}" where "${link.from}" not in (select "${link.to ?? "id"}" from "${link.table}")`,
      ),
  )
  while (links.reduce((removed, sql) => removed + database.run(sql), 0) > 0);
}

export const lostAccounts = (database: Database): boolean =>
  database.one("select 1 from damage where accounts_lost") !== undefined

/** When documents were last lost, for as long as their owners should be told. */
export const documentsLostAt = (database: Database, now: number): number | null =>
  database.one<{ at: number | null }>("select max(at) as at from lost_documents where at > ?", now - TOLD_FOR_MS)!.at
