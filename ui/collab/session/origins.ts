/** Marks changes that came as a whole state from the server. */
export const COLLAB_REMOTE_ORIGIN = "pmr-collab-remote"

/** Marks changes that came from another copy; `session` is the client id of that copy. */
export interface RemoteOrigin {
  readonly pmrRemote: true
  readonly session: string
}

export const remoteOriginFor = (session: string): RemoteOrigin => ({ pmrRemote: true, session })

/** Marks what was written into the document's file here, as by an agent: undo takes back what the user has done alone. */
export const FILE_ORIGIN = "pmr-file"

/** Changes with any other origin were made here, and have to be sent. */
export const isRemoteOrigin = (origin: unknown): boolean => origin === COLLAB_REMOTE_ORIGIN || isPeerOrigin(origin)

export function isPeerOrigin(origin: unknown): origin is RemoteOrigin {
  return typeof origin === "object" && origin !== null && "pmrRemote" in origin && origin.pmrRemote === true
}
