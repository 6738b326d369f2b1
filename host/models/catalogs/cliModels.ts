import { readFile } from "node:fs/promises"
import { CLI_ENGINE_IDS } from "../../../common/cliEngines.ts"
import { isRecord, listOf, parseJson, recordOf, textOf } from "../../../common/json.ts"
import type { CliModelOption } from "../../../common/records/terminals.ts"
import type { FoundTool } from "../../cli/findTool.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"
import { runProgram } from "../../processes/runProgram.ts"

/**
 * The model menus that replace the page's own: the user's file first, then what the Codex tool itself lists, then its
 * last list that was seen here.
 */
export async function getCliModels(
  files: {
    user: string
    cache: string
  },
  codex: FoundTool | null,
): Promise<Readonly<Record<string, readonly CliModelOption[]>>> {
  const discovered = codex && (await discoverCodexModels(codex))
  // Written by hand: a slip in it is no reason to move it away.
  const user = recordOf(parseJson(await readFile(files.user, "utf8").catch(() => "")))
  const cache = recordOf(readJson<unknown>(files.cache, null))
  if (discovered) writeJson(files.cache, { ...cache, codex: discovered })
  const lists = CLI_ENGINE_IDS.map((engine) => {
    const own = sanitizeList(user[engine])
    return [engine, own ?? (engine === "codex" ? (discovered ?? sanitizeList(cache.codex)) : null)] as const
  })
  return Object.fromEntries(lists.flatMap(([engine, list]) => (list ? [[engine, list]] : [])))
}

/** Null when nothing of the list can be used. */
function sanitizeList(list: unknown): readonly CliModelOption[] | null {
  const options = listOf(list).flatMap((entry): CliModelOption[] => {
    const { id, name, hint, efforts, contextWindow } = recordOf(entry)
    if (!textOf(id).trim() || !textOf(name).trim()) return []
    return [
      {
        id: textOf(id).trim(),
        name: textOf(name).trim(),
        hint: textOf(hint).trim().slice(0, 40) || undefined,
        efforts: listOf(efforts).slice(0, 8).map(String),
        contextWindow: typeof contextWindow === "number" && contextWindow > 0 ? contextWindow : undefined,
      },
    ]
  })
  return options.length > 0 ? options.slice(0, 24) : null
}

/** Null when the tool's answer cannot be used. */
export async function discoverCodexModels(
  { program, env }: FoundTool,
  timeoutMs = 20_000,
): Promise<readonly CliModelOption[] | null> {
  const end = await runProgram(program, ["debug", "models"], { env, timeoutMs }).catch(() => null)
  return end && readCodexModels(end.output)
}

function readCodexModels(output: string): readonly CliModelOption[] | null {
  const models = listOf(recordOf(parseJson(output.replace(/^\uFEFF/, ""))).models)
    .filter(isRecord)
    .filter((model) => model.visibility === "list" && typeof model.slug === "string")
    .sort((a, b) => priorityOf(a.priority) - priorityOf(b.priority))
  return sanitizeList(
    models.map((model) => ({
      id: model.slug,
      name: textOf(model.display_name) || model.slug,
      efforts: listOf(model.supported_reasoning_levels).flatMap((level) => textOf(recordOf(level).effort) || []),
      contextWindow: model.context_window || model.max_context_window,
    })),
  )
}

const priorityOf = (value: unknown) => (typeof value === "number" ? value : 999)
