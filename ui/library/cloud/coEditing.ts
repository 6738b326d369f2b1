import type { CoEditSession } from "./binding.ts"

export interface CoEditUser {
  readonly email: string
  readonly name: string
  readonly avatarUrl: string | null
  readonly userId: string | null
}

type OpenSession = (docId: string, user: CoEditUser) => Promise<CoEditSession>

/**
 * How a live session on a shared document is opened. The area of co-editing enters it; without it shared documents are
 * opened with the text that the server has.
 */
export const coEditing: { open: OpenSession | undefined } = { open: undefined }
