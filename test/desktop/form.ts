import { join } from "node:path"
import { DISPLAY_PACKAGES, type Display } from "../display.ts"
import { root } from "../driver/folders.ts"

export const DESKTOP_PACKAGES = [
  ...DISPLAY_PACKAGES,
  ...[
    "at-spi2-core",
    "gir1.2-atspi-2.0",
    "gir1.2-gtk-3.0",
    "python3-gi",
    "python3-gi-cairo",
    "python3-xlib",
    "x11-utils",
  ],
]

export interface Form {
  readonly hwnd: string
  /** What was done to it, a line each. */
  readonly said: string[]
}

/** Opens form.py as the program `name`. */
export async function openForm(display: Display, name: string, title: string, x = 40, colour = ""): Promise<Form> {
  const place = [String(x), "100", ...(colour ? [colour] : [])]
  const program = display.start("/usr/bin/python3", join(root, "test/desktop/form.py"), name, title, ...place)
  const said: string[] = []
  program.stdout?.on("data", (text) => said.push(...String(text).trim().split("\n")))
  const hwnd = await display.window(title)
  await display.run("xdotool", "windowactivate", "--sync", hwnd)
  return { hwnd, said }
}
