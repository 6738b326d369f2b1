import { join } from "node:path"
import type { MemoryRecall } from "../common/records/memory.ts"
import type { App } from "../test/app.ts"
import { manyNotes, writeVault } from "./proseNotes.ts"

interface MemoryFigures {
  readonly openMs: number
  readonly searchMs: readonly number[]
  readonly recallMs: readonly number[]
}

const MANY = 10_000
const QUERIES = [
  "proxy agent timeout",
  "parse markdown table",
  "terminal colour theme",
  "sqlite prepared statement",
  "worker thread pool",
  "zip file stream",
  "invoices from northwind",
]

export async function memoryFigures(app: App): Promise<MemoryFigures> {
  const openVault = async (name: string, notes: Iterable<readonly [string, string]>) => {
    writeVault(join(app.work, name), notes)
    const start = performance.now()
    const made = await app.bridge<{ vault: { id: string } }>("memory.createVault", { name, path: join(app.work, name) })
    return { id: made.vault.id, ms: performance.now() - start }
  }

  const many = await openVault("many", manyNotes(MANY))
  const timeOf = (operation: string, request: object) =>
    app.page<number[]>(`(async () => {
      const times = []
      for (const query of ${JSON.stringify(QUERIES)}) {
        const start = performance.now()
        await pmr.memory.${operation}({ vaultIds: ["${many.id}"], query, ...${JSON.stringify(request)} })
        times.push(performance.now() - start)
      }
      return times
    })()`)
  const { count } = await app.bridge<MemoryRecall>("memory.recall", {
    vaultIds: [many.id],
    query: "",
    budgetTokens: 1500,
  })
  if (count !== MANY) throw new Error(`The vault has ${count} notes instead of ${MANY}.`)
  return {
    openMs: many.ms,
    searchMs: await timeOf("search", {}),
    recallMs: await timeOf("recall", { budgetTokens: 1500 }),
  }
}
