import { recordOf, textOf } from "../../../common/json.ts"
import type { SignInRequest } from "../../../common/records/chat.ts"
import { toolError } from "../../../common/tools/result.ts"
import { flag, text, toolSchema } from "../../../common/tools/schema.ts"
import { endWithCard } from "./endWithCard.ts"
import type { PageTool } from "./pageTool.ts"

export const requestSignInSchema = toolSchema(
  "request_sign_in",
  "Ask the user for a sign-in that you need to get past a login on their desktop. A card in the chat takes a username and a password, which are saved on their machine, encrypted. YOUR TURN ENDS when you call this. The next message says whether it was saved; then use it by name in a desktop step (desktop_act). You never receive the password, so do not ask for it in writing and do not invite the user to type a password into the chat box: this card is the only way to take one. Call it only when a login is genuinely in your way, after you have seen the sign-in page, and only for the one service that is blocking you.",
  {
    "service*": text(
      'What the sign-in is for, as a person would say it, e.g. "LinkedIn" or "Gmail". It is saved under this name and used by it.',
    ),
    why: text("One short plain line saying why you need it. It is shown under the card's title."),
    window: text(
      "A fragment of the title of the window it will be used in, which then is the only place where it can be used. Without it the service name is taken.",
    ),
    username: flag("false when only a password is needed, because the username is already filled in. Default true."),
  },
)

export function normalizeSignInRequest(value: unknown): SignInRequest | null {
  const args = recordOf(value)
  const field = (name: string, length: number) => textOf(args[name]).trim().slice(0, length)
  const service = field("service", 60)
  if (!service) return null
  const why = field("why", 200)
  const window = field("window", 80)
  return { service, ...(why && { why }), ...(window && { window }), username: args.username !== false }
}

export const requestSignIn: PageTool = {
  schemas: [requestSignInSchema],
  async run(_name, args, { run }) {
    const request = normalizeSignInRequest(args)
    if (!request) {
      return toolError("request_sign_in needs a service - what the sign-in is for, e.g. LinkedIn.")
    }
    return endWithCard(
      run,
      { kind: "signin", request },
      `Sign-in card for ${request.service} shown. This turn ends here. You will be told whether it was saved; the password itself never reaches you.`,
    )
  },
}
