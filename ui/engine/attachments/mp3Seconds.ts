import { base64ToBytes } from "../../../common/base64.ts"

const KBPS = [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320]
/** Of the lower sample rates, which recorders of speech use. */
const LOW_KBPS = [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160]
const SAMPLE_RATES = [44_100, 48_000, 32_000]
/** By the two bits that name a version. */
const RATE_PARTS: Readonly<Record<number, number>> = { 0: 4, 2: 2, 3: 1 }
const SEARCHED_BYTES = 6000

/** How long an MP3 file plays, by the first frame of its sound. Undefined when there is none. */
export function mp3Seconds(base64: string, byteLength: number): number | undefined {
  const start = lengthOfTags(bytesAt(base64, 0, 12))
  const bytes = bytesAt(base64, start, SEARCHED_BYTES)
  for (let at = 0; at + 4 < bytes.length; at++) {
    const [sync = 0, kind = 0, rates = 0] = bytes.subarray(at, at + 3)
    const part = RATE_PARTS[(kind >> 3) & 3]
    const isSound = sync === 0xff && kind >> 5 === 7 && ((kind >> 1) & 3) === 1
    const kbps = (part === 1 ? KBPS : LOW_KBPS)[(rates >> 4) - 1]
    const sampleRate = SAMPLE_RATES[(rates >> 2) & 3]
    if (!isSound || !part || !kbps || !sampleRate) continue
    const frames = frameCount(bytes.subarray(at, at + 60))
    if (frames) return (frames * (part === 1 ? 1152 : 576) * part) / sampleRate
    return ((byteLength - start - at) * 8) / (kbps * 1000)
  }
  return undefined
}

/** A title and a cover may stand before the sound. */
function lengthOfTags(head: Uint8Array): number {
  if (String.fromCharCode(...head.subarray(0, 3)) !== "ID3") return 0
  return head.subarray(6, 10).reduce((length, byte) => length * 128 + byte, 0) + 10
}

/** Where the frames differ in size, the first one says how many there are. */
function frameCount(frame: Uint8Array): number {
  const at = String.fromCharCode(...frame).search(/Xing|Info/)
  const view = new DataView(frame.buffer, frame.byteOffset, frame.byteLength)
  return at > 0 && at + 12 <= frame.length && view.getUint32(at + 4) & 1 ? view.getUint32(at + 8) : 0
}

/** Beginning at a multiple of three, since four characters hold three bytes. */
function bytesAt(base64: string, start: number, length: number): Uint8Array {
  const group = Math.floor(start / 3)
  const bytes = base64ToBytes(base64.slice(group * 4, (group + Math.ceil(length / 3) + 1) * 4))
  return bytes.subarray(start - group * 3)
}
