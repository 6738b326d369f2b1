import type { Host } from "../host.ts"

/** Hands a web address to the system's browser. Other addresses could start programs, so they are refused. */
export async function openExternal(host: Host, address: unknown): Promise<boolean> {
  if (typeof address !== "string" || !/^https?:\/\//i.test(address)) return false
  try {
    return await host.shell.system.address(address)
  } catch {
    return false
  }
}
