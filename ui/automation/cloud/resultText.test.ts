import { assert, test } from "vitest"
import { resultText } from "./resultText.ts"

const cases = [
  ["# Sales\n\n**Done**, _well_ ~~and~~ `parse_rows`.", "Sales\nDone, well and parse_rows."],
  ["5 * 2, snake_case, a < b, 5~10", "5 * 2, snake_case, a < b, 5~10"],
  ["Saved q3_report_final.csv beside the <select> there", "Saved q3_report_final.csv beside the <select> there"],
  ["```csv\na_b,**c**\n# 1,2\n```", "a_b,**c**\n# 1,2"],
  ["So:\n\n```\nx\n```\n**End**", "So:\nx\nEnd"],
  ["**`a_b`** and [a](b) and 2 \\* 3", "a_b and [a](b) and 2 \\* 3"],
  ["```\nopen *", "open *"],
  ["", ""],
] as const

test.each(cases)("%j reads as %j", (result, text) => assert.equal(resultText(result), text))
