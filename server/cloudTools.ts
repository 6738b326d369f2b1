import { attempt } from "../common/failure.ts"
import { isFileKind } from "../common/fileKinds.ts"
import { type JsonRecord, textOf } from "../common/json.ts"
import { readArguments } from "../common/tools/arguments.ts"
import { FILE_STAYS, FILE_UNREAD } from "../common/tools/cloudFiles.ts"
import { DocumentGrants, NOT_GRANTED } from "../common/tools/documentGrants.ts"
import { mustBeRead } from "../common/tools/knownVersions.ts"
import { text, textOrEmpty, toolSchema } from "../common/tools/schema.ts"
import type { ServerStep } from "../common/workflowSteps.ts"
import {
  addDocument,
  announcedContent,
  changeDocument,
  contentOf,
  documentById,
  fullDocument,
  listDocuments,
  type Reader,
  roleOn,
  sharerOf,
  vaultOf,
  type Writer,
} from "./documents.ts"

export const cloudToolSchemas = [
  toolSchema(
    "cloud_list",
    "List the user's cloud documents, and those that others share with them, which say by whom: ids, titles and formats.",
    {},
  ),
  toolSchema("cloud_read", "Read a cloud document.", { "id*": text("The document's id.") }),
  toolSchema("cloud_write", "Write a cloud document: the one with the id, or a new one when there is no id.", {
    id: text("The document to replace the text of."),
    title: text("The title; a new document needs one."),
    "content*": textOrEmpty("The whole text, in Markdown."),
  }),
]

const labels = new Map([
  ["cloud_list", "List cloud documents"],
  ["cloud_read", "Read cloud document"],
  ["cloud_write", "Write cloud document"],
])

/** The line of one call in the transcript of a run. */
export const cloudToolLabel = (name: string, { title, id }: JsonRecord): string =>
  [labels.get(name) ?? name, textOf(title) || textOf(id)].filter(Boolean).join(" · ")

/** The user's documents as far as one step of a workflow may use them. */
export class CloudTools {
  readonly #place: Reader & Writer
  /** The texts of documents as the step knows them. */
  readonly #known = new Map<string, string>()
  readonly #grants: DocumentGrants

  constructor(place: Reader & Writer, permissions: ServerStep["docPermissions"]) {
    this.#place = place
    this.#grants = new DocumentGrants(permissions)
  }

  /** Answers the text for the model; a failure begins with "ERROR:". */
  run(name: string, given: JsonRecord): string {
    const schema = cloudToolSchemas.find((one) => one.function.name === name)
    if (!schema) return `ERROR: There is no tool called "${name}".`
    const read = attempt(() => ({ args: readArguments(schema, given) }))
    return read.ok ? this.#answer(name, read.args) : `ERROR: ${read.error}`
  }

  #answer(name: string, args: JsonRecord): string {
    try {
      if (name === "cloud_list") return JSON.stringify(this.#list())
      if (name === "cloud_read") return this.#read(this.#readable(textOf(args.id)))
      return this.#place.db.transaction(() => this.#write(args))
    } catch {
      return `ERROR: ${NOT_GRANTED}`
    }
  }

  #list(): unknown {
    return listDocuments(this.#place, "kind <> 'chat'")
      .filter(({ id }) => this.#grants.mayRead(id))
      .map((document) => ({
        id: document.id,
        title: document.title,
        ...vaultOf(document),
        ...sharerOf(document),
        format: document.doc_kind,
        changed: document.updated_at,
      }))
  }

  #read(id: string): string {
    const { content, doc_kind } = fullDocument(this.#place, id)
    if (isFileKind(doc_kind)) return `ERROR: ${FILE_UNREAD}`
    this.#known.set(id, content)
    return content
  }

  #readable(id: string): string {
    if (!this.#grants.mayRead(id)) throw new Error("not granted")
    return id
  }

  #write(args: JsonRecord): string {
    const [id, title, content] = [textOf(args.id), textOf(args.title), textOf(args.content)]
    if (!id) return this.#create(title, content)
    const role = roleOn(this.#place.db, this.#place.account.id, id)
    if (!this.#grants.mayEdit(id)) throw new Error("not granted")
    const { doc_kind } = role ? documentById(this.#place.db, id) : { doc_kind: "" }
    if ((role !== "owner" && role !== "editor") || doc_kind === "chat") throw new Error("not allowed")
    if (isFileKind(doc_kind)) return `ERROR: ${FILE_STAYS}`
    if (!this.#known.has(id) && !this.#isOwnText(id)) return `ERROR: ${mustBeRead("the document").message}`
    changeDocument(this.#place, id, { content, ...(title && { title }), source: "automation" }, this.#known.get(id))
    this.#known.set(id, content)
    return JSON.stringify({ ok: true, id })
  }

  /** A report that each run writes anew needs no reading, as long as nobody else has written in it. */
  #isOwnText(id: string): boolean {
    const { db, session } = this.#place
    const isLast = db.one("select 1 from documents where id = ? and writer = ?", id, session) !== undefined
    return isLast && contentOf(db, id) === announcedContent(db, id)
  }

  #create(title: string, content: string): string {
    if (!title) return "ERROR: A new document needs a title."
    const id = addDocument(this.#place, {
      kind: "automation",
      local_id: null,
      title,
      description: "",
      doc_kind: "markdown",
      meta_json: null,
      content,
      source: "automation",
    })
    this.#grants.noteMade(id)
    return JSON.stringify({ ok: true, id })
  }
}
