import { assert, test } from "vitest"
import {
  extensionOf,
  imageMimeFor,
  isAudioFileName,
  isMediaFileName,
  isVideoFileName,
  mediaMimeFor,
} from "./fileKinds.ts"

const cases = [
  ["song.MP3", "audio"],
  ["recorder.webm", "audio"],
  ["/films/a.b/film.mov", "video"],
  ["/films.mov/readme", "none"],
  ["picture.png", "none"],
  [undefined, "none"],
] as const

for (const [name, kind] of cases) {
  test(`${name} is ${kind}`, () => {
    assert.equal(isAudioFileName(name), kind === "audio")
    assert.equal(isVideoFileName(name), kind === "video")
    assert.equal(isMediaFileName(name), kind !== "none")
  })
}

test("types by extension", () => {
  assert.equal(mediaMimeFor(".opus"), "audio/ogg")
  assert.equal(mediaMimeFor(".xyz"), "application/octet-stream")
  assert.equal(imageMimeFor(extensionOf("photo.JPG")), "image/jpeg")
  assert.equal(imageMimeFor(".svg"), "image/svg+xml")
})
