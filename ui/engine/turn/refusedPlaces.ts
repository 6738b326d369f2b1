import { asText, type JsonRecord } from "../../../common/json.ts"
import { pathArguments } from "../../../common/tools/access.ts"
import { waysToWrite, withoutPlaces } from "../../../common/tools/commandPlaces.ts"
import { staysInside } from "../../../common/tools/paths.ts"
import { permissionModeOf } from "../../../common/tools/permissionModeOf.ts"
import { useAppStore } from "../../state/store.ts"
import type { Turn } from "../../state/turnDrivers.ts"
import { outsidePaths, placeOf } from "../../tools/permissions.ts"

// Commands run without a question. One that names a file or folder which the user has just kept the agent out of would
// do what they have declined.

interface Refused {
  /** The ways in which a command may name the place. */
  readonly place: readonly string[]
  /** What may lie in it and is open to the agent all the same. */
  readonly open: readonly string[]
}

const refusedIn = new WeakMap<Turn, readonly Refused[]>()

/**
 * Notes the user's answer to a card. `given`: what they have put into the chat. What they allow later in the turn is
 * refused no more.
 */
export function noteAnswer(
  turn: Turn,
  name: string,
  args: JsonRecord,
  isApproved: boolean,
  folder: string,
  given: readonly string[],
): void {
  const before = refusedIn.get(turn) ?? []
  const real = (path: string) => placeOf(args, path) ?? path
  const ways = (path: string) => [path, ...waysToWrite(real(path), real("~"))]
  if (isApproved) {
    const paths = pathArguments(name, args).flatMap(ways)
    const named = [asText(args.command), ...paths.map((path) => `"${path}"`)].join("\n")
    const left = before.filter((refused) => !isNamed(refused, named))
    refusedIn.set(turn, left)
    return
  }
  const fresh = outsidePaths(name, args, folder, given).map((path) => ({
    // A single word may mean anything in a command.
    place: ways(path).filter((way) => /[\\/~]/.test(way)),
    open: [folder, ...given].filter((open) => liesBelow(real(path), real(open))).flatMap(ways),
  }))
  refusedIn.set(turn, [...before, ...fresh])
}

const liesBelow = (folder: string, place: string): boolean => staysInside(folder, place) && !staysInside(place, folder)

/** Whether a command names a place that the user has refused in this turn. */
export const namesRefused = (turn: Turn, name: string, args: JsonRecord): boolean =>
  name === "run_shell" &&
  permissionModeOf(useAppStore.getState().chats[turn.chatId]) !== "bypass" &&
  (refusedIn.get(turn) ?? []).some((refused) => isNamed(refused, asText(args.command)))

function isNamed({ place, open }: Refused, command: string): boolean {
  const rest = withoutPlaces(command, open)
  return withoutPlaces(rest, place) !== rest
}
