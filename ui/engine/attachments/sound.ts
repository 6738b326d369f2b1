import { base64ToBytes, bytesToBase64 } from "../../../common/base64.ts"
import { MEDIA_IPC_MAX_BYTES } from "../../../common/fileKinds.ts"
import type { Attachment, ModelAudio } from "../../../common/records/chat.ts"
import { base64ByteLength, dataUrlPayload, mediaDataUrlMime } from "./dataUrls.ts"
import { mp3Seconds } from "./mp3Seconds.ts"
import { encodeWavPcm16 } from "./wav.ts"

/** The largest sound file that a model gets. */
const MAX_AUDIO_BYTES = 9_000_000
const AUDIO_SAMPLE_RATE = 16_000
const MAX_SAMPLES = (MAX_AUDIO_BYTES - 44) / 2
const MP3_BYTES_PER_SECOND = 16_000

/** Nothing of such a file is read. */
export const isTooLargeToHear = ({ kind, bytes }: Attachment): boolean =>
  (kind === "audio" || kind === "video") && bytes > MEDIA_IPC_MAX_BYTES

/** The sound of a recording or a video in a form that models take; null when it cannot be used. */
export async function prepareAudioAttachment(
  dataUrl: string,
  name = "",
  options: { readonly fromVideo?: boolean } = {},
): Promise<ModelAudio | null> {
  const data = dataUrlPayload(dataUrl)
  if (!data) return null
  const source = options.fromVideo ? { fromVideo: true as const } : {}
  const bytes = base64ByteLength(data)
  const format = audioFormatOf(mediaDataUrlMime(dataUrl), name)
  if (format && bytes <= MAX_AUDIO_BYTES) {
    return { data, format, seconds: oneDecimal(audioDurationSeconds(bytes, format, data)), ...source }
  }
  try {
    const context = createOfflineAudioContext()
    const sound = await context?.decodeAudioData(base64ToBytes(data).buffer)
    if (!sound?.length) return null
    const kept = Math.min(sound.length, MAX_SAMPLES)
    return {
      data: bytesToBase64(encodeWavPcm16(mixToMono(sound, kept), AUDIO_SAMPLE_RATE)),
      format: "wav",
      seconds: oneDecimal(kept / AUDIO_SAMPLE_RATE),
      ...(sound.length > kept && { truncated: true as const }),
      ...source,
    }
  } catch {
    return null
  }
}

const FORMAT_OF_TYPE: Readonly<Record<string, ModelAudio["format"]>> = {
  "audio/wav": "wav",
  "audio/wave": "wav",
  "audio/x-wav": "wav",
  "audio/vnd.wave": "wav",
  "audio/mpeg": "mp3",
  "audio/mp3": "mp3",
  "audio/x-mp3": "mp3",
  "audio/mpeg3": "mp3",
  "audio/x-mpeg-3": "mp3",
}

export function audioFormatOf(mime: string, name: string): ModelAudio["format"] | null {
  if (mime) return FORMAT_OF_TYPE[mime] ?? null
  if (/\.wave?$/i.test(name)) return "wav"
  return /\.mp3$/i.test(name) ? "mp3" : null
}

function audioDurationSeconds(bytes: number, format: ModelAudio["format"], data: string): number {
  if (format === "mp3") return mp3Seconds(data, bytes) ?? bytes / MP3_BYTES_PER_SECOND
  const head = base64ToBytes(data.slice(0, 128))
  const bytesPerSecond = head.length < 32 ? 0 : new DataView(head.buffer, head.byteOffset).getUint32(28, true)
  return bytesPerSecond ? (bytes - 44) / bytesPerSecond : 0
}

/** Decodes whole files to one rate; nothing where the platform has no such decoder. */
function createOfflineAudioContext(): OfflineAudioContext | null {
  return typeof OfflineAudioContext === "undefined" ? null : new OfflineAudioContext(1, 1, AUDIO_SAMPLE_RATE)
}

function mixToMono(sound: AudioBuffer, frames: number): Float32Array {
  if (sound.numberOfChannels === 1) return sound.getChannelData(0).subarray(0, frames)
  const mixed = new Float32Array(frames)
  for (let channel = 0; channel < sound.numberOfChannels; channel++) {
    const samples = sound.getChannelData(channel)
    for (let i = 0; i < frames; i++) mixed[i] = mixed[i]! + samples[i]! / sound.numberOfChannels
  }
  return mixed
}

const oneDecimal = (value: number) => Math.round(value * 10) / 10
