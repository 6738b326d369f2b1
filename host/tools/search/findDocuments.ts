import { readdirSync, statSync } from "node:fs"
import type { FoundDocuments } from "../../../common/bridge/tools.ts"
import { messageOf } from "../../../common/failure.ts"
import { PLAIN_DOCUMENT } from "../../../common/fileKinds.ts"
import { insideRoot, realPlaceInThread } from "../../files/guards.ts"
import { inAlphabet } from "./listFolder.ts"
import { isLocked } from "./searchFiles.ts"

const OTHER_DOCUMENT =
  /\.(?:csv|doc[mx]?|dotx|eml|epub|heic|heif|html?|jpe?g|key|msg|numbers|od[pst]|pages|pdf|png|ppt[mx]?|rtf|tsv|webp|xls[mx]?)$/i
/** Package managers give these names. The last one is that of a version in a store of theirs. */
export const PACKAGES = /^(?:node_modules|site-packages|dist-packages|.+@v\d+\.\d+\.\d.*)$/
/** People keep the papers of their suppliers in a folder `vendor`, package managers leave one of these in theirs. */
const PACKAGES_IN_VENDOR = ["autoload.php", "bundle", "github.com", "modules.txt"]

/** A folder or file, by the path that it is known by and where it really lies. */
interface Place {
  readonly path: string
  readonly place: string
}

/**
 * The plain-text documents at these places and below them, however deep, for a thread of its own. What is no folder is
 * taken as a document as it is. Those that lie nearer come first, so that of too many the deepest are left out.
 */
export function findDocuments(root: string, given: readonly Place[], maxFiles: number): FoundDocuments {
  const realRoot = realPlaceInThread(root)
  const files = new Set<string>()
  const others = new Set<string>()
  const notes: string[] = []
  /** A link may lead to a folder that it lies in, and so on for ever. */
  const seen = new Set<string>()

  /** Answers the folders in it. */
  function lookInto({ path, place }: Place, isGiven: boolean): readonly Place[] {
    const real = realPlaceInThread(place)
    if (!insideRoot(realRoot, real)) throw new Error("it is outside the working folder")
    if (seen.has(real)) return []
    seen.add(real)
    const entries = readdirSync(real, { withFileTypes: true }).sort((a, b) => inAlphabet.compare(a.name, b.name))
    const isVendor = !isGiven && /(?:^|\/)vendor$/.test(path)
    if (isVendor && entries.some(({ name }) => PACKAGES_IN_VENDOR.includes(name))) return []
    return entries.flatMap((entry) => {
      const { name } = entry
      const found = { path: path === "." ? name : `${path}/${name}`, place: `${real}/${name}` }
      if (entry.isDirectory() || (entry.isSymbolicLink() && isFolder(found.place)))
        // Folders with that ending hold the pages of converted documents as pictures.
        return name.startsWith(".") || name.endsWith(".pages") || PACKAGES.test(name) ? [] : found
      if (PLAIN_DOCUMENT.test(name)) files.add(found.path)
      else if (OTHER_DOCUMENT.test(name)) others.add(found.path)
      return []
    })
  }

  let level = given.filter(({ path, place }) => {
    const isListed = isFolder(place) && insideRoot(realRoot, realPlaceInThread(place))
    if (!isListed) files.add(path)
    return isListed
  })
  for (let isGiven = true; level.length > 0 && files.size <= maxFiles; isGiven = false) {
    level = level.flatMap((folder) => {
      try {
        return lookInto(folder, isGiven)
      } catch (error) {
        notes.push(
          `could not list ${folder.path}: ${isLocked(error) ? "this computer does not allow it" : messageOf(error)}`,
        )
        return []
      }
    })
  }
  const isConverted = (path: string) => files.has(path.replace(OTHER_DOCUMENT, ".md")) || files.has(`${path}.md`)
  return {
    files: [...files].slice(0, maxFiles),
    others: [...others].filter((path) => !isConverted(path)),
    notes,
    isCapped: files.size > maxFiles,
  }
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false // a link that leads in a circle or nowhere
  }
}
