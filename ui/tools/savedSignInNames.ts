import { getBridge } from "../bridge.ts"
import { quietly } from "../state/quietly.ts"

/** The saved sign-ins by their names only: the values never leave the host. */
export async function savedSignInNames(): Promise<readonly string[]> {
  const saved = await quietly(getBridge()?.secrets?.list?.())
  return saved?.ok ? saved.secrets.map(({ name }) => name) : []
}
