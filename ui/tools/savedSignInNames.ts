import { getBridge } from "../bridge.ts"
import { quietly } from "../state/quietly.ts"

/**
 * The saved sign-ins by the names that references hold, and by what they are for where no such name can tell it. The
 * values never leave the host.
 */
export async function savedSignInNames(): Promise<readonly string[]> {
  const saved = await quietly(getBridge()?.secrets?.list?.())
  return saved?.ok ? saved.secrets.map(({ name, label }) => (/[^ -~]/.test(label) ? `${name} (${label})` : name)) : []
}
