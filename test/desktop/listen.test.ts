import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, onTestFinished, test, vi } from "vitest"
import { startApp } from "../app.ts"
import { Display } from "../display.ts"
import { TestChat } from "../engine/chat.ts"
import { needs } from "../needs.ts"

test("the agent hears what the computer plays, and knows silence", async (context) => {
  needs(context, ["pulseaudio", "pulseaudio-utils", "python3-gi"])
  // Sound needs a place for its programs, but no screen.
  const place = new Display()
  onTestFinished(() => place.close())
  const app = await startApp({ env: { PULSE_SERVER: `unix:${place.folder}/pulse/native` } })
  onTestFinished(() => app.close())
  await app.signUp()
  const listen = () => app.bridge<{ error?: string; peak: number; data: string }>("desktop.listen", { seconds: 1 })
  async function listenInChat(): Promise<string> {
    const script = [{ steps: [{ call: "desktop_listen", args: { seconds: 1 } }] }, { steps: [{ text: "Heard." }] }]
    const chat = await TestChat.open(app, script)
    await chat.ask("What is playing?")
    return (await chat.requests()).at(-1)?.join("\n") ?? ""
  }
  assert.include((await listen()).error, "No sound server answers")

  const modules = ["-L", "module-native-protocol-unix auth-anonymous=1", "-L", "module-null-sink norewinds=1"]
  place.start("pulseaudio", "-n", "--exit-idle-time=-1", ...modules)
  await vi.waitFor(async () => assert.include(await place.run("pactl", "list", "short", "sinks"), "null"), 20_000)
  assert.include(await listenInChat(), "Recorded 1s of this computer's output and it was silent")

  const [tone, heard] = [join(place.folder, "tone"), join(place.folder, "heard.wav")]
  writeFileSync(
    tone,
    Int16Array.from({ length: 16_000 * 120 }, (_, at) => Math.sin(at / 8) * 2 ** 14),
  )
  place.start("paplay", "--raw", "--rate=16000", "--channels=1", tone)
  await vi.waitFor(async () => {
    const { peak, data } = await listen()
    assert.closeTo(peak, 0.5, 0.05)
    writeFileSync(heard, Buffer.from(data, "base64"))
  }, 20_000)
  const read = "import sys, wave; print(*wave.open(sys.argv[1]).getparams()[:4])"
  assert.equal(await place.run("/usr/bin/python3", "-c", read, heard), "1 2 16000 16000")
  assert.match(await listenInChat(), /"loudness":0\.[45].*<input_audio>/s)
})
