import { expect, test } from "vitest"
import { readNumber } from "./readNumber.ts"

const cases = [
  ["250", 250],
  ["2,50", 2.5],
  ["2.50", 2.5],
  ["0.500", 0.5],
  ["1,000", 1000],
  ["1.000.000", 1_000_000],
  ["1 234,5", 1234.5],
  ["1,234.5", 1234.5],
  ["-3", -3],
  ["", Number.NaN],
  [",", Number.NaN],
  ["2,5 $", Number.NaN],
] as const

for (const [text, number] of cases) test(`“${text}” is ${number}`, () => expect(readNumber(text)).toBe(number))
