import type { JsonRecord } from "../../../common/json.ts"
import type { ContentPart, ModelMessage } from "../../../common/records/models.ts"
import type { ToolAudio, ToolResult } from "../../../common/records/tools.ts"
import { pruneOldMedia, recordingKind, screenshotKind } from "./pruneMedia.ts"

/** Gathers the pictures and sound that tools answer, and hands them to the model after the round's results. */
export class RoundMedia {
  readonly #screenshotMessages: ModelMessage[] = []
  readonly #recordingMessages: ModelMessage[] = []
  #screenshots: { readonly tool: string; readonly url: string }[] = []
  #images: { readonly path: string; readonly url: string }[] = []
  #recordings: ToolAudio[] = []

  fromPage(tool: string, { images = [], audio = [] }: ToolResult): void {
    this.#screenshots.push(...images.map((url) => ({ tool, url })))
    this.#recordings.push(...audio)
  }

  fromHost({ path }: JsonRecord, { images = [] }: ToolResult): void {
    this.#images.push(...images.map((url) => ({ path: typeof path === "string" && path ? path : "image", url })))
  }

  /** The messages of this round. Only the newest screenshots and recordings of the run keep their contents. */
  takeMessages(): ModelMessage[] {
    const messages: ModelMessage[] = []
    if (this.#screenshots.length) {
      const ofArtifacts = this.#screenshots.every(({ tool }) => tool === "view_artifact")
      this.#screenshotMessages.push(pictures(ofArtifacts ? ARTIFACT_REVIEW : SCREENSHOT_REVIEW, this.#screenshots))
      pruneOldMedia(this.#screenshotMessages, screenshotKind)
      messages.push(this.#screenshotMessages.at(-1)!)
    }
    if (this.#images.length) {
      const paths = this.#images.map(({ path }) => path).join(", ")
      const what = this.#images.length === 1 ? "The image you asked to see" : "The images you asked to see, in order"
      messages.push(pictures(`${what}: ${paths}`, this.#images))
    }
    if (this.#recordings.length) {
      this.#recordingMessages.push(recordings(this.#recordings))
      pruneOldMedia(this.#recordingMessages, recordingKind)
      messages.push(this.#recordingMessages.at(-1)!)
    }
    this.#screenshots = []
    this.#images = []
    this.#recordings = []
    return messages
  }
}

const ARTIFACT_REVIEW =
  "Rendered screenshot(s) of the artifact, for your visual review. Look for layout, spacing, overflow, contrast, and alignment problems, then fix the artifact if anything is off."
const SCREENSHOT_REVIEW =
  "The screenshot(s) returned by the tool calls above, in order. Look at them before deciding what to do next: the tool result says what was attempted, the picture says what actually happened."

function pictures(text: string, list: readonly { readonly url: string }[]): ModelMessage {
  const parts = list.map(({ url }): ContentPart => ({ type: "image_url", image_url: { url } }))
  return { role: "user", content: [{ type: "text", text }, ...parts] }
}

function recordings(list: readonly ToolAudio[]): ModelMessage {
  const labels = list.flatMap(({ label }) => label || []).join(", ")
  const text =
    list.length === 1
      ? `The recording the tool returned${labels && ` (${labels})`}. Listen to it, then say what you heard.`
      : `The recordings the tool calls above returned, in order${labels && `: ${labels}`}. Listen to them before deciding what to do next.`
  const parts = list.map(({ data, format }): ContentPart => ({ type: "input_audio", input_audio: { data, format } }))
  return { role: "user", content: [{ type: "text", text }, ...parts] }
}
