import type { DialogFilter } from "../../shell.ts"
import { runSystemProgram } from "../runSystemProgram.ts"
import type { SystemDialogs } from "./index.ts"

// Texts go in as arguments, never into the script. A cancelled dialog is an error of the number -128.
const OPEN_FILES = `
on run {question, many, hidden, types}
  set AppleScript's text item delimiters to " "
  set chosen to choose file with prompt question of type (text items of types) ¬
    invisibles (hidden is "1") multiple selections allowed (many is "1")
  if class of chosen is not list then set chosen to {chosen}
  set found to ""
  repeat with one in chosen
    set found to found & POSIX path of one & linefeed
  end repeat
  return found
end run`
const SAVE_FILE = `
on run {question, suggested}
  return POSIX path of (choose file name with prompt question default name suggested)
end run`
const OPEN_FOLDER = `
on run {question}
  return POSIX path of (choose folder with prompt question)
end run`
const ANY_FILE = "public.item"

export const macDialogs: SystemDialogs = {
  openFiles: ({ title, multiple, filters = [], showHidden }) =>
    show(OPEN_FILES, title, multiple ? "1" : "", showHidden ? "1" : "", typesOf(filters)),
  async openFolder(title) {
    const folders = await show(OPEN_FOLDER, title)
    return folders && (folders[0] ?? null)
  },
  async saveFile({ title, name }) {
    const files = await show(SAVE_FILE, title, name)
    return files && (files[0] ?? null)
  },
}

async function show(script: string, ...texts: string[]): Promise<string[] | undefined> {
  const { code, output } = await runSystemProgram("osascript", ["-e", script, ...texts])
  if (code === null) return undefined
  return code === 0 ? output.split("\n").filter(Boolean) : []
}

/** The system's dialog has one list of types for all filters. */
function typesOf(filters: readonly DialogFilter[]): string {
  const extensions = filters.flatMap((filter) => filter.extensions)
  const isOpen = extensions.length === 0 || extensions.includes("*") || extensions.includes("")
  return isOpen ? ANY_FILE : extensions.join(" ")
}
