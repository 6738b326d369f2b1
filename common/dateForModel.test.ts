import { assert, test } from "vitest"
import { dateForModel } from "./dateForModel.ts"

test.each(["th", "fa-u-nu-latn", "ar-SA-u-nu-latn", "de"])("a model is told the year of files in %s", (language) => {
  assert.include(dateForModel(new Date(2026, 11, 29), { month: "long", year: "numeric" }, language), "2026")
})
