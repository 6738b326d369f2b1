import { assert, test } from "vitest"
import type { Routine } from "../../common/records/automation.ts"
import type { Chat } from "../../common/records/chat.ts"
import { routinesThatGoOn } from "./routinesThatGoOn.ts"

const routine = (name: string, fields: Partial<Routine> = {}) =>
  ({ id: name, name, enabled: true, target: { kind: "fresh" }, ...fields }) as Routine
const routines = [
  routine("Post", { target: { kind: "rolling" } }),
  routine("Own", { target: { kind: "chat", chatId: "own" } }),
  routine("Off", { enabled: false }),
  routine("Home", { projectId: "home" }),
]
const chat = (id: string, routineId?: string, fields: Partial<Chat> = {}) =>
  ({ id, routineId, projectId: "home", ...fields }) as Chat
const chats = [chat("post", "Post"), chat("own", "Own"), chat("off", "Off"), chat("plain")]

const cases = [
  [
    "the chat that a routine keeps going",
    [chats[0]!],
    undefined,
    "The routine “Post” goes on until you switch it off.",
  ],
  ["the chat that a routine was put into, which ends with it", [chats[1]!], undefined, ""],
  ["chats without a routine that is on", chats.slice(2), undefined, ""],
  ["a project", chats, "home", "The routines “Post” and “Home” go on until you switch them off."],
  ["a project whose archived chats stay", [chat("post", "Post", { archived: true })], "elsewhere", ""],
] as const

for (const [name, deleted, projectId, text] of cases)
  test(`before the deletion of ${name}`, () => assert.equal(routinesThatGoOn(routines, deleted, projectId), text))
