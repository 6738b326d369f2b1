import type { DocKind } from "../../../common/records/library.ts"

/** One place where the Assistant's search found the words. */
export interface ChatSearchHit {
  readonly chatId: string
  /** As it was when the search ran. */
  readonly chatTitle: string
  readonly project?: string
  readonly archived?: true
  readonly field: "title" | "user" | "assistant"
  readonly snippet: string
}

/** What the Assistant's tools put into an answer. Everything else on the cards is read from the workspace as it is now. */
export type WorkspaceCardData =
  | { readonly type: "map" }
  | {
      readonly type: "search"
      readonly query: string
      readonly searchedChats: number
      /** Also those that no hit is listed of. */
      readonly matchingChats?: number
      readonly hits: readonly ChatSearchHit[]
    }
  | {
      readonly type: "library"
      readonly docIds: readonly string[]
      readonly readDocId?: string
      readonly note?: string
    }
  | {
      readonly type: "workflow"
      readonly workflowId: string
      readonly name: string
      readonly action: "created" | "updated"
      readonly stepTitles: readonly string[]
    }
  | { readonly type: "workflow_setup"; readonly workflowId: string; readonly name: string; readonly note?: string }

export type CardOf<Type extends WorkspaceCardData["type"]> = Extract<WorkspaceCardData, { type: Type }>

/** The short name of a document's kind. */
export const docKindName = (kind: DocKind): string => (kind === "html" ? "doc" : kind)
