import type { ToolMeta } from "../../../common/records/tools.ts"
import type { Turn } from "../../state/turnDrivers.ts"
import type { AgentLoopCallbacks } from "../loop/agentLoop.ts"
import type { Reply } from "./reply.ts"
import type { TurnModel } from "./turnModel.ts"

/** One pass of a turn through the model, as its tools and its follow-ups see it. */
export interface EngineRun {
  readonly turn: Turn
  readonly reply: Reply
  /** "" without a working folder. */
  readonly folder: string
  /** Of the chat's playbook, with its files in the working folder; "" without one. */
  readonly playbook: string
  readonly model: TurnModel
  /** Whether the agent has its memory in this chat. */
  readonly memoryOn: boolean
  /** What the host's tools are told of the chat. */
  readonly meta: ToolMeta
  /** For tools that run an agent of their own: its steps become rows of this reply. */
  readonly callbacks: AgentLoopCallbacks
  /** Once true, true for good. */
  readonly isAborted: () => boolean
  /** Ends the turn after the running call: the user's answer arrives as the next message. */
  readonly endAfterCall: () => void
}
