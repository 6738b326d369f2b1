import { humanizeToolName } from "./humanize.ts"

const verbs: Readonly<Record<string, string>> = {
  click: "click",
  double_click: "double-click",
  triple_click: "triple-click",
  right_click: "right-click",
  middle_click: "middle-click",
  hover: "hover over",
  drag: "drag",
  mouse_down: "hold the mouse down",
  mouse_up: "release the mouse",
  type: "type",
  keys: "type",
  paste: "paste",
  copy: "copy",
  press: "press",
  hold_key: "hold",
  scroll: "scroll",
  wait: "wait",
  invoke: "activate",
  set_value: "fill in",
  toggle: "toggle",
  select: "choose",
  expand: "expand",
  focus: "focus",
  open: "open",
  back: "go back",
  forward: "go forward",
}

/** The verb of one step in a program or on a page. */
export function actionVerb(type: string): string {
  if (!type) return "act"
  return Object.hasOwn(verbs, type) ? verbs[type]! : humanizeToolName(type).toLowerCase()
}
