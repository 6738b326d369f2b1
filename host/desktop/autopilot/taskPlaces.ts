import { homedir } from "node:os"
import { join, relative } from "node:path"
import type { TaskNeeds } from "../../../common/records/autopilot.ts"
import { insideRoot, pathFrom, realPlaceInThread as realPlace } from "../../files/guards.ts"

/** With "~" for the home folder. */
export const wholePath = (path: string): string => pathFrom("/", path)

/** Where the paths lead that a task names, once all links are followed: these places are what the user approves. */
export const placesOf = ({ files = [] }: TaskNeeds): readonly string[] => files.map(({ path }) => placeOf(path))

/** A link may be turned elsewhere after the approval, and while the task runs. */
export function checkPlace(path: string, approved: string | undefined): void {
  if (approved === undefined || placeOf(path) === approved) return
  throw new Error(`${path} now leads to ${placeOf(path)}, which you have not approved`)
}

export function checkPlaces({ files = [] }: TaskNeeds, approved: readonly string[] = []): void {
  for (const [index, { path }] of files.entries()) checkPlace(path, approved[index])
}

function placeOf(path: string): string {
  try {
    return realPlace(wholePath(path))
  } catch {
    throw new Error(`${path} cannot be followed to its end.`)
  }
}

/** The path as the task names it, and the place where it leads if that is another one. */
export function namedPlace(path: string, place: string): string {
  const [whole, home] = [wholePath(path), homedir()]
  const plain = insideRoot(home, whole) ? join(realPlace(home), relative(home, whole)) : whole
  return place === plain ? path : `${path} → ${place}`
}
