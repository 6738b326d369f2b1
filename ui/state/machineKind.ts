import { getBridge } from "../bridge.ts"

/** On Windows the agent's machines are those of Hyper-V. Elsewhere they are sandboxes, without image or licence. */
export const machinesAreSandboxes = (): boolean => (getBridge()?.platform ?? "win32") !== "win32"

export const SANDBOX_EXPLANATION =
  "A machine is a separate, empty desktop on this computer. It uses the programs installed here, cannot see your files or your screen, and is deleted when it stops. It is a sandbox, not a virtual machine."
