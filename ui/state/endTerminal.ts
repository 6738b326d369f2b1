import { getBridge } from "../bridge.ts"
import { dropTerminalOutput } from "./terminalOutput.ts"

export function endTerminal(terminalId: string): void {
  dropTerminalOutput(terminalId)
  try {
    getBridge()?.terminal?.kill?.(terminalId)
  } catch {
    // The terminal leaves the workspace either way.
  }
}
