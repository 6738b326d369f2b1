import { once } from "node:events"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, onTestFinished, test, vi } from "vitest"
import { Display } from "../../test/display.ts"
import { needs } from "../../test/needs.ts"
import { listen } from "./listen.ts"

test("hears what the computer plays, and knows silence", async (context) => {
  needs(context, ["pulseaudio", "pulseaudio-utils", "python3-gi"])
  // Sound needs its folder and its programs, but no screen.
  await using place = new Display()
  vi.stubEnv("PULSE_SERVER", `unix:${place.folder}/pulse/native`).stubEnv("HOME", place.folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  assert.include(await listen(1).catch(String), "No sound server answers")

  const modules = ["-L", "module-native-protocol-unix auth-anonymous=1", "-L", "module-null-sink norewinds=1"]
  place.start("pulseaudio", "-n", "--exit-idle-time=-1", ...modules)
  await vi.waitFor(async () => assert.include(await place.run("pactl", "list", "short", "sinks"), "null"), 20_000)
  assert.deepInclude(await listen(1), { seconds: 1, silent: true, peak: 0 })

  const tone = Int16Array.from({ length: 16_000 * 60 }, (_, at) => Math.sin(at / 8) * 2 ** 14)
  writeFileSync(join(place.folder, "tone"), tone)
  await once(place.start("paplay", "--raw", "--rate=16000", "--channels=1", join(place.folder, "tone")), "spawn")
  await vi.waitFor(async () => {
    const { peak, data } = await listen(1)
    assert.closeTo(peak, 0.5, 0.05)
    writeFileSync(join(place.folder, "heard.wav"), Buffer.from(data, "base64"))
  }, 20_000)
  const read = "import sys, wave; print(*wave.open(sys.argv[1]).getparams()[:4])"
  assert.equal(await place.run("/usr/bin/python3", "-c", read, join(place.folder, "heard.wav")), "1 2 16000 16000")
})
