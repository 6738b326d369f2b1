import { constants } from "node:buffer"
import { closeSync, openSync, readFileSync, readSync, statSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { type JsonRecord, listOf } from "../../common/json.ts"
import { fileNameFor, idOf, listChatFiles, readChatFile } from "./chatFiles.ts"
import { writePiecesSync } from "./writeAtomic.ts"

/** The file begins so when this version has written it. Older ones know nothing of it, and leave it out. */
const OWN_COPY = `{"isCopy":true,`

/** Whether it says no more than the chats' own files. Times don't tell: copying a folder gives it new ones. */
export const isOwnCopy = (singleFile: string): boolean => beginsWith(singleFile, OWN_COPY)

interface Folders {
  readonly singleFile: string
  readonly chatFolder: string
  /** Whether this instance knows the file to hold the chat that its name says. Others are read first. */
  readonly isSound: (name: string) => boolean
}

/**
 * Writes all of the workspace into the one file that older versions know, from the chats' files as they are. Most quits
 * have nothing to write: then neither a chat nor the lists have changed since the last one.
 */
export function writeSingleFile(
  { chatOrder, projects = [], drafts = {}, ...rest }: JsonRecord,
  { singleFile, chatFolder, isSound }: Folders,
): void {
  // By these first bytes the next quit sees whether they have changed.
  const lists = `${OWN_COPY}${JSON.stringify({ projects, drafts }).slice(1, -1)},`
  // Every write into a folder shows in its time, which the file gets too. Not every disk keeps fractions of it.
  const changedAt = mtimeOf(chatFolder)
  if (mtimeOf(singleFile) + 1 >= changedAt && beginsWith(singleFile, lists)) return

  const names = listChatFiles(chatFolder)
  const isThere = new Set(names)
  const ordered = listOf(chatOrder).map((id) => fileNameFor(String(id)))
  const inOrder = [...new Set([...ordered.filter((name) => isThere.has(name)), ...names])]
  const bytes = inOrder.reduce((sum, name) => sum + statSync(join(chatFolder, name)).size, 0)
  // Nobody could read it.
  if (bytes > constants.MAX_STRING_LENGTH) return

  function* pieces() {
    yield lists
    yield `${JSON.stringify({ ...rest, chats: {} }).slice(1, -2)}`
    let separator = ""
    for (const name of inOrder) {
      const path = join(chatFolder, name)
      const chat = isSound(name) ? { id: idOf(name) } : readChatFile(path)
      if (!chat) continue
      yield `${separator}${JSON.stringify(chat.id)}:`
      yield readFileSync(path)
      separator = ","
    }
    yield "}}"
  }
  writePiecesSync(singleFile, pieces())
  utimesSync(singleFile, changedAt / 1000, changedAt / 1000)
}

const mtimeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0

function beginsWith(path: string, text: string): boolean {
  const expected = Buffer.from(text)
  const found = Buffer.alloc(expected.length)
  const file = openSync(path, "r")
  try {
    return readSync(file, found) === expected.length && found.equals(expected)
  } finally {
    closeSync(file)
  }
}
