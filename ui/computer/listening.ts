import type { HostBridge } from "../../common/bridge.ts"
import { messageOf } from "../../common/failure.ts"
import { type JsonRecord, textOf } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { toolError, toolOk } from "../../common/tools/result.ts"
import { callServer } from "../account/callServer.ts"
import { getRequestOrgId } from "../models/requestOrg.ts"

const DEFAULT_SECONDS = 10
const MAX_SECONDS = 120

/** Answers `desktop_listen`: as sound for a model that hears, as words for one that does not. */
export async function listenToDesktop(
  args: JsonRecord,
  desktop: NonNullable<HostBridge["desktop"]>,
  hearing: boolean,
): Promise<ToolResult> {
  if (typeof desktop.listen !== "function") {
    return toolError("Listening to the computer is not available in this build.")
  }
  const wanted = Math.round(Number(args.seconds) || DEFAULT_SECONDS)
  const seconds = Math.min(MAX_SECONDS, Math.max(1, wanted))
  const clip = await desktop.listen({ where: args.where, seconds, format: hearing ? "wav" : "webm" })
  if (!clip.ok) return toolError(clip.error || "The computer's sound could not be recorded.")
  const recorded = Math.round((Number(clip.seconds) || seconds) * 10) / 10
  if (clip.silent) return silence(recorded)
  return hearing ? sound(recorded, clip) : transcript(recorded, clip)
}

function silence(seconds: number): ToolResult {
  return toolOk({
    seconds,
    silent: true,
    note: `Recorded ${seconds}s of this computer's output and it was silent - nothing was playing (or the app that was playing is muted, or its volume is at zero). Do NOT describe any content: there was none. Start or unmute what you meant to hear and record again.`,
  })
}

function sound(seconds: number, { data, peak }: JsonRecord): ToolResult {
  const heard = toolOk({
    seconds,
    loudness: peak,
    note: `${seconds}s of what this computer is playing follows as audio. Listen to it and answer from what you actually hear; say so plainly if it is unintelligible rather than filling in what it probably said.`,
  })
  return { ...heard, audio: [{ data: textOf(data), format: "wav", label: `${seconds}s of the computer's sound` }] }
}

async function transcript(seconds: number, { data, format }: JsonRecord): Promise<ToolResult> {
  let words: string
  try {
    const clip = { audio: textOf(data), format: textOf(format) || "webm", orgId: getRequestOrgId() }
    const { text } = await callServer("transcribeAudio", clip)
    words = text?.trim() ?? ""
  } catch (error) {
    return toolError(
      `Recorded ${seconds}s, but this model cannot receive audio and the transcription failed (${messageOf(error)}). Switch the chat to a model that accepts audio, or try again.`,
    )
  }
  return toolOk({
    seconds,
    transcript: words,
    note: words
      ? "This model cannot receive audio, so the recording was TRANSCRIBED. You have the words only - not the music, the voices, the tone or any other sound. Do not describe anything you were not given."
      : "This model cannot receive audio, so the recording was transcribed - and no speech was found in it. Something WAS playing (it was not silent), but it was not words: music, an effect, or speech too quiet to make out. Say that rather than guessing.",
  })
}
