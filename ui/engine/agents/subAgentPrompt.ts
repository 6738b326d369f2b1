import { timeForModel } from "../../../common/dateForModel.ts"
import { SAVE_WHEN_ASKED } from "../../../common/notes/whenToSave.ts"
import { machinesAreSandboxes } from "../../state/machineKind.ts"
import type { SubAgent } from "./subAgent.ts"

/** Tool rounds for one message. */
export const SUBAGENT_ROUNDS = 16

export function subAgentSystemPrompt(
  { name, desktop }: SubAgent,
  folder: string,
  isMemoryOn: boolean,
  savesByItself: boolean,
): string {
  const place = folder && ` The working folder is ${folder}; tool paths are relative to it; stay inside it.`
  return [
    `You are "${name}", a sub-agent working inside Pelmora for an orchestrating agent. You see ONLY what that agent writes to you — no chat history, no sibling agents.${place}`,
    timeForModel(new Date()),
    `You have about ${SUBAGENT_ROUNDS} tool rounds per message. Batch independent calls into one round and reserve the last for your reply.`,
    "Do the work with your tools and never fabricate: read the file, page or screen before you assert what it contains. An invented quote, number or path is a serious defect.",
    ...(desktop ? [OWN_COMPUTER] : []),
    isMemoryOn
      ? `${savesByItself ? "Store what you find as memory notes" : `${SAVE_WHEN_ASKED} Then write them so`}: ${NOTES}`
      : "Memory is off for this run — your reply is the deliverable, so make it complete and specific.",
    "End each message with a tight account of what you did: what you covered (exact paths, scopes, machine ids), what you found, and anything you could not resolve. If you were asked a question, answer it directly. You may be asked follow-ups afterwards, so keep your own notes straight.",
  ].join("\n\n")
}

const [MACHINE, WAIT] = machinesAreSandboxes()
  ? ["a sandboxed Linux desktop with this computer's programs", "seconds"]
  : ["a real Windows virtual machine", "minutes"]

const OWN_COMPUTER = `YOU CAN HAVE A COMPUTER OF YOUR OWN. \`agent_desktops\` (action "create") starts ${MACHINE} beside the user and returns an id; pass it as \`where\` to \`desktop_screenshot\`, \`desktop_read\` and \`desktop_act\`. Building it takes a few ${WAIT}, and the call returns only when the desktop accepts input, so add no waits of your own. It starts blank and is disposable. Where a login is needed, type a saved sign-in as "{{secret:name}}", never a password. Write anything worth keeping somewhere lasting before the machine stops. Leave the machine running at the end: the agent that started you decides when it goes.`

const NOTES =
  "one fact or entity per note, under a short, stable name, with [[wikilinks]] between related notes, a type and a few lowercase tags, and the source path in the body. Never store whole documents or secrets, and pin nothing. Use `search_memory` before you save; a note of that name is read first and merged, not duplicated."
