import { asText, type JsonRecord, listOf, parseJson, recordOf } from "../../common/json.ts"
import { pathNamesOf } from "../../common/tools/access.ts"
import { getBridge } from "../bridge.ts"
import { quietly } from "../state/quietly.ts"

/** Whether a call writes a whole new file where there is one already. */
export async function replacesFile(name: string, args: JsonRecord, folder: string): Promise<boolean> {
  const writesWhole = name.startsWith("write_") && pathNamesOf(name)?.includes("path")
  const target = name === "convert_document" ? asText(args.out) : writesWhole ? asText(args.path) : ""
  if (!target || !folder) return false
  const [, parent = "", file = ""] = /^(.*[\\/])?(.*)$/s.exec(target) ?? []
  const listed = await quietly(getBridge()?.invokeTool?.("list_dir", { path: parent || "." }, folder))
  return listOf(parseJson(listed?.result ?? ""))
    .map(recordOf)
    .some((entry) => entry.type === "file" && entry.name === file)
}
