import type { ToolSchema } from "../records/models.ts"
import type { ToolMeta, ToolResult } from "../records/tools.ts"
import { message, request, shapedRequest } from "./kinds.ts"

export interface ToolInvocation {
  readonly name: string
  readonly args: Readonly<Record<string, unknown>> | undefined
  readonly root: string | null | undefined
  readonly meta: ToolMeta | undefined
}

export type ArtifactCheck =
  /** `missing`: names that the code uses and its libraries lack, each as a sentence. */
  | { readonly ok: true; readonly skipped?: true; readonly missing?: readonly string[] }
  | { readonly ok: false; readonly error: string }

export interface FoundDocuments {
  /** Those that lie nearer first. */
  readonly files: readonly string[]
  /** Documents that are not read as they are, such as Word, PDF and CSV files, and have not been converted. */
  readonly others: readonly string[]
  /** What the reader has to know about how complete the list is. */
  readonly notes: readonly string[]
  /** There are more files than were asked for. */
  readonly isCapped: boolean
}

export const tools = {
  toolSchemas: request<() => readonly ToolSchema[]>(),
  capabilities: request<() => { readonly index: string | null; readonly dir: string }>(),
  invokeTool: shapedRequest<
    (name: string, args?: Readonly<Record<string, unknown>>, root?: string | null, meta?: ToolMeta) => ToolResult,
    [invocation: ToolInvocation]
  >((name, args, root, meta) => [{ name, args, root, meta }]),
  /** Ends the commands that this caller waits for. Those in the background go on, as do all other tools. */
  stopTools: message<[caller: string]>(),
  /**
   * Where each path, read from the folder, leads once all links are followed; null when that cannot be told. Rejects when
   * the drive of one of them does not answer, unless it is among the `others`, whose places follow.
   */
  realPlaces:
    request<(root: string, paths: readonly string[], others?: readonly string[]) => readonly (string | null)[]>(),
  /**
   * The date that each file, read from the folder, bears: another one when anything else stands in it, and only then. Null
   * when there is none, or when its drive does not say so quickly.
   */
  fileDates: request<(root: string, paths: readonly string[]) => readonly (number | null)[]>(),
  /** The plain-text documents at these paths in the folder and below them. Rejects when its drive does not answer. */
  findDocuments: request<(root: string, paths: readonly string[], maxFiles: number) => FoundDocuments>(),
  /** The text with references in place of saved keys, as a model may read it. */
  hideKeys: request<(text: string) => string>(),
  artifactCheck: request<(source: string) => ArtifactCheck>(),
}
