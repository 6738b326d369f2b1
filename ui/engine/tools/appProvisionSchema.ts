import { choice, text, toolSchema } from "../../../common/tools/schema.ts"

/** Answered by the server, like every tool of a connected app. */
export const appProvisionSchema = toolSchema(
  "app__provision",
  'Make an outside app available to connect, such as Slack, Notion, Airtable or HubSpot; hundreds are supported. It sets the app up on the server, is idempotent and safe to call repeatedly, and does not sign the user in: after a successful ensure, tell the user to connect (authorize) the app in Settings → Connections → Apps or by tagging it in the composer. Search first when you are unsure of the exact app name. When ensure answers the status "needs-custom-credentials", the app has no managed sign-in and the user must supply that app\'s own OAuth client or API key: relay that to them.',
  {
    "action*": choice(
      ["ensure", "search", "list"],
      "ensure (the default): make `app` available. search: find the right app name or toolkit slug matching `app`. list: show the apps that are already provisioned.",
    ),
    app: text("App name or toolkit slug, e.g. 'slack' or 'NOTION'. Needed for ensure and search."),
    name: text("Optional label for a newly created config."),
  },
)
