/** Whether a command runs tests, and does not only speak of them. */
export const isTestRun = (command: string): boolean =>
  TEST_RUN.test(command.replace(INNER_COMMAND, "\n$2\n").replace(TEXT, "_"))

/** As in `sh -c "npm test"`. */
const INNER_COMMAND = /\s-l?c\s+(["'])(.*?)\1/gs
/** In quotes, of a document within the command, or a remark. */
const TEXT = /<<-?\s*(["']?)(\w+)\1.*?\n\s*\2\b|"[^"]*"|'[^']*'|(?<=\s)#.*?$/gms

/** Where a program stands, and what may stand before its name. */
const BEGIN = String.raw`(?:^|[;&|(]|\b(?:do|then|else)\s)\s*(?:[A-Za-z_]\w*=\S*\s+)*`
const STARTERS = String.raw`(?:(?:[^\s;&|]*/)?(?:npx|bunx|exec|run|uv|poetry|pipenv|bundle|pnpm|yarn|php|node|bash|sh|sudo|time|timeout\s+\S+|python[\d.]*(?:\s+-m)?)\s+)*(?:[^\s;&|]*/)?`
const RUNNERS =
  "(?:py[.]?test|phpunit|pest|jest|vitest|mocha|rspec|tox|nox|behave|codecept|ava|nose2|unittest|(?:run[_-]?)?tests?[.]sh|(?<=/)test|(?<=\\btests?/)[\\w.-]+)"
const TOOLS =
  "(?:npm|pnpm|yarn|bun|deno|node|make|go|cargo|mix|mvnw?|gradlew?|dotnet|rails|rake|artisan|composer|manage[.]py)"
const TASK = String.raw`(?:-\S+\s+(?:[^\s;&|-]\S*\s+)?|run(?:-script)?\s+)*(?:--)?(?:t|tests?|check|verify|e2e)(?:[:-][\w:-]+)?`
const TEST_RUN = new RegExp(String.raw`${BEGIN}${STARTERS}(?:${RUNNERS}|${TOOLS}\s+${TASK})(?=[\s;&|)]|$)`, "m")
