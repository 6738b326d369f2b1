import { expect, test } from "vitest"
import { classifyCliError } from "./cliErrors.ts"

const errors = [
  ["unauthorized, please upgrade", "version_outdated"],
  ["Update your CLI first", "version_outdated"],
  ["status 401", "auth"],
  ["Error 4010", "unknown"],
  ["Not logged-in. Run `codex login`", "auth"],
  ["Your OAuth token has expired", "auth"],
  ['400 {"error":{"message":"The \'gpt-5.5\' model is not available"}}', "model_unsupported", "gpt-5.5"],
  ["Model gpt-5.5 not found", "model_unsupported"],
  ["There's an issue with the selected model (opus). It may not exist.", "model_unsupported"],
  ["The model is fine. The file was not found", "unknown"],
  ["HTTP 429: too many requests", "rate_limit"],
] as const

test.each(errors)("%j is %s", (text, kind, modelId?) => {
  expect(classifyCliError(text)).toMatchObject({ kind, ...(modelId && { modelId }) })
  expect(classifyCliError(text).modelId).toBe(modelId)
})

test("the message is taken out of what a server answered", () => {
  expect(classifyCliError('503 {"error":{"message":" Busy. "}}').message).toBe("Busy.")
  expect(classifyCliError("two\n  lines {").message).toBe("two lines {")
})
