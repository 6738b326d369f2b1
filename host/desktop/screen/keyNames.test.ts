import { assert, test } from "vitest"
import { keyNames } from "./keyNames.ts"

test.each([
  ["Ctrl+S", "Control_L s"],
  ["S", "S"],
  ["cmd + Shift + ArrowLeft", "Super_L Shift_L Left"],
  ["+", "+"],
  ["Ctrl++", "Control_L +"],
  ["f5", "F5"],
])("%s is %s to the X server", (chord, names) => assert.equal(keyNames(chord).join(" "), names))
