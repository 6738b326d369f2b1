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
