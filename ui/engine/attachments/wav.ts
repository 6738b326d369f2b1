/** One channel of sound, numbers from -1 to 1, as a 16-bit WAV file. */
export function encodeWavPcm16(samples: Float32Array, sampleRate: number): Uint8Array<ArrayBuffer> {
  const dataBytes = samples.length * 2
  const file = new DataView(new ArrayBuffer(44 + dataBytes))
  writeText(0, "RIFF")
  file.setUint32(4, 36 + dataBytes, true)
  writeText(8, "WAVE")
  writeText(12, "fmt ")
  file.setUint32(16, 16, true)
  file.setUint16(20, 1, true) // PCM
  file.setUint16(22, 1, true) // channels
  file.setUint32(24, sampleRate, true)
  file.setUint32(28, sampleRate * 2, true)
  file.setUint16(32, 2, true) // bytes a frame
  file.setUint16(34, 16, true) // bits a sample
  writeText(36, "data")
  file.setUint32(40, dataBytes, true)
  for (let i = 0; i < samples.length; i++) {
    const sample = Math.max(-1, Math.min(1, samples[i]!))
    file.setInt16(44 + i * 2, sample * (sample < 0 ? 32_768 : 32_767), true)
  }
  return new Uint8Array(file.buffer)

  function writeText(offset: number, text: string): void {
    for (let i = 0; i < text.length; i++) file.setUint8(offset + i, text.charCodeAt(i))
  }
}
