/**
 * Memory: vaults of notes that every chat can use. registry.ts knows which folders are vaults; notes/ reads, writes and
 * searches the notes, in a thread of its own (vaultTasks.ts); memoryCloud.ts keeps one vault in the account too.
 */
import type { MemoryNote } from "../../common/records/memory.ts"
import { type ApiClient, getApiClient } from "../api/client.ts"
import type { Host } from "../host.ts"
import { addToolFamily } from "../tools/index.ts"
import { registerMemoryIpc } from "./memoryBridge.ts"
import { VaultMirror } from "./memoryCloud.ts"
import { isMemoryTool, MEMORY_TOOL_SCHEMAS, readMemoryCall } from "./memoryToolSchemas.ts"
import { OpenVaults } from "./openVaults.ts"
import { type VaultEntry, VaultRegistry } from "./registry.ts"
import { startVaultThread, type VaultThread } from "./vaultThread.ts"

export { DELETE_MEMORY_SCHEMA, MEMORY_TOOL_SCHEMAS } from "./memoryToolSchemas.ts"

export interface Memory {
  /** Every note of every vault, newest first; for agents that have no chat and so no selection. Never rejects. */
  listMemoryMeta(): Promise<readonly MemoryNote[]>
  /** The folders that a chat's selection stands for. None when every vault is unticked. */
  vaultPathsFor(vaultIds: readonly string[] | undefined): readonly VaultEntry[]
}

let memory: Memory | null = null

/** For other areas of the host, at any time after the registration. */
export function getMemory(): Memory {
  if (!memory) throw new Error("The memory is not registered yet.")
  return memory
}

interface MemoryParts {
  readonly thread: VaultThread
  getClient(): ApiClient | null
}

export function register(host: Host, parts: Partial<MemoryParts> = {}): void {
  const { thread = startVaultThread(), getClient = getApiClient } = parts
  const dataFolder = host.shell.paths.userData()
  const registry = new VaultRegistry(dataFolder)
  const notify = () => host.push("onMemoryChanged")
  const mirror = new VaultMirror({ registry, thread, getClient, notify })
  const vaults = new OpenVaults({ registry, thread, mirror, notify })

  registerMemoryIpc(host, { dataFolder, registry, thread, mirror, vaults, notify })
  addToolFamily({
    schemas: MEMORY_TOOL_SCHEMAS,
    answers: isMemoryTool,
    async run(name, args, meta) {
      // Deleting is left to the user, except where there is no chat to do it in.
      if (name === "delete_memory" && !meta.allVaults) throw new Error(`Unknown tool: ${name}`)
      const places = vaults.open(meta.allVaults ? registry.allVaultIds() : meta.vaultIds)
      const { result, changed } = await thread.call("tool", [name, readMemoryCall(name, args), meta, places])
      if (changed) vaults.tellChanged(changed)
      return { ok: true, result }
    },
  })
  memory = {
    async listMemoryMeta() {
      const { notes } = await thread.call("list", [vaults.open(registry.allVaultIds())]).catch(() => ({ notes: [] }))
      return notes
    },
    vaultPathsFor: (vaultIds) => registry.vaultsFor(vaultIds).map(({ id, name, path }) => ({ id, name, path })),
  }

  host.onReady(() => mirror.startAuto())
  host.onQuit(disposeMemory)

  async function disposeMemory(): Promise<void> {
    vaults.closeAll()
    mirror.stop()
    await thread.call("finish", [], { timeoutMs: 2000, message: "A folder does not answer." }).catch(() => {})
    thread.end()
  }
}
