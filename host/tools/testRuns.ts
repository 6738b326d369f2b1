import { withoutTexts } from "./commandText.ts"

/** Whether a command runs tests, and does not only speak of them. */
export const isTestRun = (command: string): boolean =>
  withoutTexts(command)
    .split(/[;&|(){}\n]+/)
    .some(runsTests)

/** What may stand before the program. */
const STARTER =
  /^(?:if|while|then|do|else|!|time|env|nohup|xvfb-run|exec|sudo|timeout|[\d.]+[smh]?|npx|bunx|uv|run|poetry|pipenv|bundle|php|python[\d.]*|coverage)$/
const RUNNER = /^(?:py[.]?test|phpunit|pest|jest|vitest|mocha|rspec|tox|nox|behave|codecept|ava|nose2|unittest)$/
const TOOL =
  /^(?:npm|pnpm|yarn|bun|deno|make|go|cargo|mix|mvnw?|gradlew?|dotnet|rails|rake|artisan|composer|manage[.]py)$/
const TASK = /^(?!manage[.]py check)\S+ (?:t|tests?(?:[:-].+)?|check|verify|e2e)$/
const INSTALL = /^(?:i|install|add|require|remove|uninstall|create|init)$/

function runsTests(command: string): boolean {
  const words = command.trim().split(/\s+/, 20)
  const names = words.filter((word) => !/^-|^\w+=/.test(word)).map((word) => word.replace(/^.*\//, ""))
  const [program = "", ...tasks] = names.slice(names.findIndex((name) => !STARTER.test(name)))
  if (words.includes("-m") && RUNNER.test(words[words.indexOf("-m") + 1] ?? "")) return true
  if (program === "node") return words.includes("--test")
  return (
    RUNNER.test(program) ||
    (TOOL.test(program) &&
      !INSTALL.test(tasks[0] ?? "") &&
      tasks.slice(0, 3).some((task) => TASK.test(`${program} ${task}`) || RUNNER.test(task)))
  )
}
