import { assert, test } from "vitest"
import {
  directionOfSentences,
  isMostlyRightToLeft,
  isRightToLeft,
  isSentenceFromTheRight,
  stretchesOf,
} from "./textDirection.ts"

test.each<[text: string, isMostText: boolean, expected: boolean]>([
  ["«12» שלום, world", false, true],
  ["1. مرحبا", false, true],
  ["Docker – כלי", false, false],
  ["Docker – כלי", true, true],
  ["Java היא שפה נפוצה, כמו Python", true, true],
  ["The word שלום means peace", true, false],
  ["Excel is a program.", true, false],
  ["12/05/2026", true, true],
  ["12/05/2026", false, false],
])("%s (in a text from the right: %s)", (text, isMostText, expected) =>
  assert.equal(isRightToLeft(text, isMostText), expected),
)

test("most letters decide for a whole document", () => {
  assert.isTrue(isMostlyRightToLeft("Docker: מדריך למתחילים"))
  assert.isTrue(isMostlyRightToLeft("התקנה: [כאן](https://example.org)\n```\nnpm install\n```"))
  assert.isFalse(isMostlyRightToLeft("The word שלום means peace"))
  assert.isFalse(isMostlyRightToLeft("42"))
})

// Stretches from the right stand in angle brackets.
test.each<[text: string, rightToLeft: boolean, shown: string]>([
  ["", true, "‹›"],
  ["Plain (text) 1.", false, "Plain (text) 1."],
  ["בין Acme Ltd. ביום 12/05.", true, "‹בין ›Acme Ltd‹. ביום 12/05.›"],
  ["(Windows 11) ו-C++ (כל f(x)).", true, "‹(›Windows 11‹) ו-›C++‹ (כל ›f(x)‹).›"],
  ["see שָׁלוֹם עולם 5, or (عربي) now", false, "see ‹שָׁלוֹם עולם 5›, or (‹عربي›) now"],
  ["in Haifa (חיפה), 3 May; א) שלום", false, "in Haifa (‹חיפה›), 3 May; ‹א) שלום›"],
])("cut by direction: %s", (text, rightToLeft, shown) => {
  const marked = stretchesOf(text, rightToLeft).map((one) => (one.rightToLeft ? `‹${one.text}›` : one.text))
  assert.equal(marked.join(""), shown)
})

test.each([
  ["הנה דוגמה ב-JavaScript:", true],
  ["שלום John,", true],
  ["Excel היא התוכנה המתאימה", true],
  ["הכתובת שלך היא john.smith@example.com.", true],
  ["שלום (shalom) is the Hebrew word for peace", false],
  ["Thank you is תודה in Hebrew", false],
])("a sentence runs as its words do, whatever names it has: %s", (text, expected) =>
  assert.equal(isSentenceFromTheRight(text), expected),
)

test.each([
  ["شكرا على رسالتك.", "rtl"],
  ["WhatsApp هو تطبيق للمراسلة يستخدمه كثير من الناس كل يوم", "rtl"],
  ["Thank you for your message about the boiler in the cellar.", "ltr"],
  ["سأحضر المفاتيح مع Ben.", "rtl"],
  ["Good Morning: صباح الخير يا صديقي", undefined],
  ["Good morning: صباح الخير يا صديقي", undefined],
  ["شكرا", undefined],
  ["Microsoft Office for Windows", undefined],
  ["Thank you for the offer.", undefined],
])("names and short lines have no edge of their own: %s", (text, expected) =>
  assert.equal(directionOfSentences(text), expected),
)
