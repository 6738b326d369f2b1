import { assert, test } from "vitest"
import { bytesToBase64 } from "../../../common/base64.ts"
import { audioFormatOf, prepareAudioAttachment } from "./sound.ts"
import { encodeWavPcm16 } from "./wav.ts"

test("a small recording passes as it is, with its length", async () => {
  const wav = bytesToBase64(encodeWavPcm16(new Float32Array(8_000), 16_000))
  assert.deepEqual(await prepareAudioAttachment(`data:audio/wav;base64,${wav}`), {
    data: wav,
    format: "wav",
    seconds: 0.5,
  })
  const mp3 = await prepareAudioAttachment(`data:;base64,${"A".repeat(64_000)}`, "Talk.MP3")
  assert.include(mp3, { format: "mp3", seconds: 3 })
})

test("the length of an MP3 is that of its sound, whatever its rate", async () => {
  // At 24 kbit/s and 16 kHz, behind a tag of six bytes; the second one counts its frames.
  const tag = [...Buffer.from("ID3\x04\0\0\0\0\0\x06"), 0, 0, 0, 0, 0, 0]
  const frame = [0xff, 0xf3, 0x38, 0xc4, ...Array(9).fill(0)]
  const counted = [...frame, ...Buffer.from("Xing"), 0, 0, 0, 1, 0, 0, 3, 232]
  const seconds = async (start: readonly number[]) => {
    const file = new Uint8Array(6016)
    file.set([...tag, ...start])
    return (await prepareAudioAttachment(`data:audio/mpeg;base64,${bytesToBase64(file)}`))?.seconds
  }
  assert.deepEqual([await seconds(frame), await seconds(counted)], [2, 36])
})

test("what is not sound gives nothing", async () => {
  assert.isNull(await prepareAudioAttachment("data:audio/ogg;base64,AAAA"))
  assert.isNull(await prepareAudioAttachment("nonsense"))
  assert.isNull(audioFormatOf("audio/ogg", "a.wav"))
})

test("samples beyond the range are held at its ends", () => {
  const file = new DataView(encodeWavPcm16(new Float32Array([1.5, -1, 0.5]), 16_000).buffer)
  assert.deepEqual(
    [44, 46, 48].map((offset) => file.getInt16(offset, true)),
    [32_767, -32_768, 16_383],
  )
})
