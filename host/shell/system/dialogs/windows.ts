import type { DialogFilter } from "../../shell.ts"
import { runSystemProgram } from "../runSystemProgram.ts"
import type { SystemDialogs } from "./index.ts"

// Texts go in through the environment, never into the script.
const OPEN_FILES = `
$dialog = New-Object System.Windows.Forms.OpenFileDialog
$dialog.Title = $env:PMR_TITLE
$dialog.Filter = $env:PMR_FILTER
$dialog.Multiselect = $env:PMR_MULTIPLE -eq '1'
if ($dialog.ShowDialog() -eq 'OK') { $dialog.FileNames | ForEach-Object { [Console]::Out.WriteLine($_) } }`
const SAVE_FILE = `
$dialog = New-Object System.Windows.Forms.SaveFileDialog
$dialog.Title = $env:PMR_TITLE
$dialog.FileName = $env:PMR_NAME
if ($dialog.ShowDialog() -eq 'OK') { [Console]::Out.WriteLine($dialog.FileName) }`
const OPEN_FOLDER = `
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog
$dialog.Description = $env:PMR_TITLE
if ($dialog.ShowDialog() -eq 'OK') { [Console]::Out.WriteLine($dialog.SelectedPath) }`

export const windowsDialogs: SystemDialogs = {
  openFiles: ({ title, multiple, filters = [] }) =>
    show(OPEN_FILES, {
      PMR_TITLE: title,
      PMR_MULTIPLE: multiple ? "1" : "",
      PMR_FILTER: filters.map(patternOf).join("|"),
    }),
  async openFolder(title) {
    const folders = await show(OPEN_FOLDER, { PMR_TITLE: title })
    return folders && (folders[0] ?? null)
  },
  async saveFile({ title, name }) {
    const files = await show(SAVE_FILE, { PMR_TITLE: title, PMR_NAME: name })
    return files && (files[0] ?? null)
  },
}

async function show(dialog: string, texts: Readonly<Record<string, string>>): Promise<string[] | undefined> {
  const script = `Add-Type -AssemblyName System.Windows.Forms; [Console]::OutputEncoding = [Text.Encoding]::UTF8;${dialog}`
  const { code, output } = await runSystemProgram("powershell", ["-NoProfile", "-STA", "-Command", script], {
    ...process.env,
    ...texts,
  })
  return code === 0 ? output.split(/\r?\n/).filter(Boolean) : undefined
}

function patternOf({ name, extensions }: DialogFilter): string {
  const patterns = extensions.map((extension) =>
    extension === "*" ? "*.*" : extension === "" ? "*." : `*.${extension}`,
  )
  return `${name.replaceAll("|", " ")}|${patterns.join(";")}`
}
