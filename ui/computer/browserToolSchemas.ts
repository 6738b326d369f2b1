import type { ToolSchema } from "../../common/records/models.ts"
import { choice, flag, list, number, record, text, toolSchema } from "../../common/tools/schema.ts"

const marks = flag("Number the controls in the screenshot and list them.")
const fullPage = flag("The whole page, up to 4000 pixels tall.")
const screenshot = flag("Default true.")

const step = record({
  "type*": choice([
    "click",
    "double_click",
    "right_click",
    "hover",
    "drag",
    "type",
    "keys",
    "select",
    "press",
    "scroll",
    "wait",
    "back",
    "forward",
  ]),
  mark: number("A control by its number in the latest screenshot."),
  selector: text("A control by its CSS selector."),
  text: text('The text to type; for other steps the text of the control that is meant. For "wait": text to wait for.'),
  match: text("For type, keys and select: the label or text of the field."),
  value: text("For select: the option."),
  key: text('For press, such as "Enter" or "Control+A".'),
  clear: flag("`type` replaces what the field holds; `clear: false` adds to it."),
  submit: flag("Press Enter after typing."),
  direction: choice(["up", "down", "top", "bottom"], "For scroll."),
  amount: number("For scroll: pixels."),
  ms: number("For wait."),
  timeout_ms: number("How long to wait for the control or text."),
  x: number("Coordinates in the page, when nothing else finds the place."),
  y: number(),
  to_mark: number("For drag: where to drop."),
  to_selector: text(),
  to_text: text(),
  to_x: number(),
  to_y: number(),
  delay_ms: number("For keys: the pause between them."),
})

export const browserToolSchemas: readonly ToolSchema[] = [
  toolSchema(
    "browser_open",
    "Open a web page in your own hidden browser and see it. Public sites and servers on this machine. With marks, its controls are numbered.",
    {
      "url*": text(),
      marks,
      width: number("Default 1280, 320 to 1600."),
      height: number("Default 800, 240 to 2000."),
      wait_for: text("A CSS selector to wait for after the page has loaded."),
      full_page: fullPage,
      screenshot,
      settle_ms: number("How long to let the page come to rest. Default 350, at most 10000."),
      timeout_ms: number("Default 20000, at most 60000."),
    },
  ),
  toolSchema(
    "browser_act",
    "Do up to 12 steps on the open page and see the result. Prefer `mark`, then `text` or `selector`, coordinates last.",
    {
      "actions*": list(
        step,
        "At most 12 steps, done in order. After one that fails only wait, scroll and hover go on.",
      ),
      marks,
      full_page: fullPage,
      screenshot,
    },
  ),
  toolSchema("browser_read", "Read the open page as text, its controls, its links or its HTML.", {
    mode: choice(["text", "elements", "links", "html"], "Default text."),
    selector: text("Only this part of the page."),
    max_chars: number("Default 30000."),
  }),
  toolSchema("browser_close", "Close your browser page.", {}),
]
