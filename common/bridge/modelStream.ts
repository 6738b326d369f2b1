import type { EngineEvent, ModelRequest } from "../records/models.ts"
import { stream } from "./kinds.ts"

export const modelStream = {
  // Only its last events tell what an answer has cost that was stopped.
  aiStream: stream<[payload: ModelRequest], EngineEvent>("ai", (payload) => ({ payload }), true),
}
