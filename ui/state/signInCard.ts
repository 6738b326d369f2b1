import { comparedLabel } from "../../common/comparedLabel.ts"
import { messageOf } from "../../common/failure.ts"
import type { HostResult } from "../../common/records/account.ts"
import type { SignInRequest } from "../../common/records/chat.ts"
import { getBridge } from "../bridge.ts"

type SavedSignIn = { readonly name: string }

/** Hands the password to the host's encrypted store. What comes back is the name by which the agent may use it. */
export async function saveSignIn(
  request: SignInRequest,
  answer: { readonly username: string; readonly password: string },
): Promise<HostResult<SavedSignIn>> {
  const { service, window } = request
  try {
    const saved = await getBridge()?.secrets?.save?.({
      label: service,
      username: answer.username,
      value: answer.password,
      scope: window || service,
    })
    if (saved?.ok) return { ok: true, name: saved.secret?.name ?? "" }
    return { ok: false, error: saved?.error || "That could not be saved." }
  } catch (error) {
    return { ok: false, error: messageOf(error) || "That could not be saved." }
  }
}

/** Whether a sign-in for it is saved already, whose place another one would take. */
export async function isSignInSaved(service: string): Promise<boolean> {
  const listed = await getBridge()?.secrets?.list?.()
  return listed?.ok === true && listed.secrets.some(({ label }) => comparedLabel(label) === comparedLabel(service))
}

/** What the agent is told. It never holds the password itself. */
export function signInFollowUp(service: string, saved: SavedSignIn | null, withUsername: boolean): string {
  if (!saved) {
    return `No sign-in for ${service} — the user chose not to give one. Do not ask again in this chat; tell them what you cannot do without it and stop.`
  }
  const username = withUsername ? `, the username as {{secret:${saved.name}.user}}` : ""
  return `Saved the sign-in for ${service}. Use it in a desktop step by name — the password as {{secret:${saved.name}}}${username} — and carry on.`
}
