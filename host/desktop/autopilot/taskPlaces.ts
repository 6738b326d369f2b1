import { homedir } from "node:os"
import { join, relative } from "node:path"
import type { TaskNeeds } from "../../../common/records/autopilot.ts"
import { mustAnswer } from "../../files/answering.ts"
import { insideRoot, pathFrom, realPlace } from "../../files/guards.ts"

/** With "~" for the home folder. */
export const wholePath = (path: string): string => pathFrom("/", path)

/** Where the paths lead that a task names, once all links are followed: these places are what the user approves. */
export const placesOf = ({ files = [] }: TaskNeeds): Promise<readonly string[]> =>
  Promise.all(files.map(({ path }) => placeOf(path)))

/** A link may be turned elsewhere after the approval, and while the task runs. */
export async function checkPlace(path: string, approved: string | undefined): Promise<void> {
  const place = approved === undefined ? undefined : await placeOf(path)
  if (place !== approved) throw new Error(`${path} now leads to ${place}, which you have not approved`)
}

export async function checkPlaces({ files = [] }: TaskNeeds, approved: readonly string[] = []): Promise<void> {
  for (const [index, { path }] of files.entries()) await checkPlace(path, approved[index])
}

async function placeOf(path: string): Promise<string> {
  const whole = wholePath(path)
  await mustAnswer(whole)
  try {
    return await realPlace(whole)
  } catch {
    throw new Error(`${path} cannot be followed to its end.`)
  }
}

/** The path as the task names it, and the place where it leads if that is another one. */
export async function namedPlace(path: string, place: string): Promise<string> {
  const [whole, home] = [wholePath(path), homedir()]
  const plain = insideRoot(home, whole) ? join(await realPlace(home), relative(home, whole)) : whole
  return place === plain ? path : `${path} → ${place}`
}
