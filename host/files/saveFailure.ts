import { messageOf } from "../../common/failure.ts"

/** Why something could not be saved, as a sentence for the user. */
export function saveFailure(error: unknown): string {
  switch ((error as NodeJS.ErrnoException).code) {
    case "ENOSPC":
    case "EDQUOT":
      return "The disk is full."
    case "EACCES":
    case "EPERM":
    case "EROFS":
      return "This computer does not allow writing into the application's folder."
    default:
      return messageOf(error)
  }
}
