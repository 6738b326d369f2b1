import { once } from "node:events"
import { startProcess } from "../processes/processTree.ts"

const RATE = 16_000
const BYTES_PER_SECOND = RATE * 2
const MAX_SECONDS = 120
/** Below this there is only the noise of the converter. */
const SILENCE = 0.002
/** A sound card that sleeps takes a moment, and one that has gone sends nothing. */
const PATIENCE_MS = 8000

/** Records what the computer plays, never the microphone. Always as WAV, which every listener takes. */
export async function listen(wantedSeconds: unknown) {
  if (process.platform !== "linux") throw new Error("Listening to the computer works on Linux only.")
  const seconds = Math.min(MAX_SECONDS, Math.max(1, Number(wantedSeconds) || 10))
  const samples = await record(Math.round(seconds * RATE) * 2)
  let loudest = 0
  for (let at = 0; at + 1 < samples.length; at += 2) loudest = Math.max(loudest, Math.abs(samples.readInt16LE(at)))
  const peak = Math.round((loudest / 2 ** 15) * 1000) / 1000
  return {
    seconds: samples.length / BYTES_PER_SECOND,
    silent: peak < SILENCE,
    peak,
    format: "wav",
    data: Buffer.concat([wavHeader(samples.length), samples]).toString("base64"),
  }
}

async function record(bytes: number): Promise<Buffer> {
  const form = ["--format=s16le", `--rate=${RATE}`, "--channels=1", "--latency-msec=50"]
  const recorder = await startProcess("parec", ["-d", "@DEFAULT_MONITOR@", ...form], {
    stdio: ["ignore", "pipe", "pipe"],
  }).catch(() => {
    throw new Error("Listening needs a program that is not installed: pulseaudio-utils.")
  })
  const limit = setTimeout(() => recorder.kill(), (bytes / BYTES_PER_SECOND) * 1000 + PATIENCE_MS)
  const pieces: Buffer[] = []
  let length = 0
  let complaint = ""
  recorder.stdout?.on("data", (piece: Buffer) => {
    pieces.push(piece)
    length += piece.length
    if (length >= bytes) recorder.kill()
  })
  recorder.stderr?.on("data", (text) => {
    complaint ||= String(text).split("\n")[0] ?? ""
  })
  await once(recorder, "close")
  clearTimeout(limit)
  if (length < 2) throw new Error(`No sound server answers on this computer${complaint && ` (${complaint})`}.`)
  return Buffer.concat(pieces).subarray(0, Math.min(bytes, length - (length % 2)))
}

function wavHeader(bytes: number): Buffer {
  const header = Buffer.from("RIFF....WAVEfmt ....................data....", "latin1")
  header.writeUInt32LE(36 + bytes, 4)
  header.writeUInt32LE(16, 16) // the length of the format
  header.writeUInt16LE(1, 20) // plain samples
  header.writeUInt16LE(1, 22) // channels
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(BYTES_PER_SECOND, 28)
  header.writeUInt16LE(2, 32) // bytes a sample
  header.writeUInt16LE(16, 34) // bits a sample
  header.writeUInt32LE(bytes, 40)
  return header
}
