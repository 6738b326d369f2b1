import type { EngineEvent, ModelRequest } from "../records/models.ts"
import { stream } from "./kinds.ts"

export const modelStream = {
  aiStream: stream<[payload: ModelRequest], EngineEvent>("ai", (payload) => ({ payload })),
}
