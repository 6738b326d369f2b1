import { number, text, toolSchema } from "../../../common/tools/schema.ts"

export const viewArtifactSchema = toolSchema(
  "view_artifact",
  "See a screenshot of an interactive artifact that you already created in this chat, rendered exactly as the user sees it. Use it to verify the interface and to catch the layout, spacing, overflow and contrast problems that the automatic render check cannot see: when the user asks you to check your work, or after you have built an interface. It shows the chat's most recent artifact by default. Fix a problem by re-emitting the full corrected module.",
  {
    artifact_id: text("Which artifact, by id or title. Omit it for the most recent one in the chat."),
    width: number("Viewport width in px to render at (default 900; clamped 320–1600)."),
  },
)
