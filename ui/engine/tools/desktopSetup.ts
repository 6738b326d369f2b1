import { recordOf, textOf } from "../../../common/json.ts"
import type { SegmentOf } from "../../../common/records/chat.ts"
import { text, toolSchema } from "../../../common/tools/schema.ts"
import { machinesAreSandboxes } from "../../state/machineKind.ts"
import { endWithCard } from "./endWithCard.ts"
import type { PageTool } from "./pageTool.ts"

const MAX_REASON_LENGTH = 200

const words = machinesAreSandboxes()
  ? {
      machines: "sandboxed desktops",
      card: "The card tells them the one thing that only they can do: which programs to install.",
      cost: "installing takes an administrator's rights",
    }
  : {
      machines: "virtual machines",
      card: "The card walks them through the two things that only they can do: turning Hyper-V on (one administrator approval, which the card raises itself) and choosing a Windows image to clone machines from (a file they pick, or a link that it downloads and installs for them).",
      cost: "a Windows image is a large download",
    }

export const desktopSetupSchema = toolSchema(
  "desktop_setup",
  `Show the user the setup card for your own machines: the one-time setup that lets you start ${words.machines} with \`agent_desktops\`. ${words.card} YOUR TURN ENDS when you call this; you are told afterwards what they did. Call it when you wanted a machine and \`agent_desktops\` says it is NOT SET UP: once, at the point where it actually blocks something the user asked for, never as an opening suggestion. Do not explain the steps in prose as well. The card is the explanation, and ${words.cost}, so whether it is worth it is the user's call.`,
  {
    why: text(
      'One short line in plain words saying what having a machine would let you do for the user right now, such as "so I can collect those listings without taking over your screen". It is shown under the title of the card.',
    ),
  },
)

function parseDesktopSetupRequest(args: unknown): SegmentOf<"desktopsetup">["request"] {
  const why = textOf(recordOf(args).why).trim().slice(0, MAX_REASON_LENGTH)
  return why ? { why } : {}
}

export const desktopSetup: PageTool = {
  schemas: [desktopSetupSchema],
  async run(_name, args, { run }) {
    return endWithCard(
      run,
      { kind: "desktopsetup", request: parseDesktopSetupRequest(args) },
      "Setup card shown. This turn ends here; you will be told what the PC looks like afterwards.",
    )
  },
}
