import { messageOf } from "../../common/failure.ts"

export const DISK_FULL = "The disk is full."
export const NOT_WRITABLE = "This computer does not allow writing into the application's folder."

const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? ""

export const isDiskFull = (error: unknown): boolean => ["ENOSPC", "EDQUOT"].includes(codeOf(error))

/** Why something could not be saved in the application's folder, as a sentence for the user. */
export function saveFailure(error: unknown): string {
  if (isDiskFull(error)) return DISK_FULL
  return ["EACCES", "EPERM", "EROFS"].includes(codeOf(error)) ? NOT_WRITABLE : messageOf(error)
}
