import { countOf } from "../../../common/countOf.ts"
import { getBridge } from "../../bridge.ts"

/** What the frame of a React artifact can import. */
const ALLOWED_ARTIFACT_IMPORTS: readonly string[] = [
  "react",
  "react-dom",
  "react-dom/client",
  "recharts",
  "framer-motion",
  "lucide-react",
  "prop-types",
]

const IMPORT_LINE = /^[ \t]*import\b(?:[^"';]*?\bfrom\b)?\s*["']([^"']+)["']/gm
const REQUIRE_CALL = /\brequire\s*\(\s*["'`]([^"'`]+)["'`]\s*\)/g

interface ArtifactCheckResult {
  readonly ok: boolean
  readonly errors: readonly string[]
}

/** Looks for what would keep a React artifact from drawing, without running it. */
export async function checkReactArtifact(source: string): Promise<ArtifactCheckResult> {
  const errors: string[] = []
  const unknown = unknownImports(source)
  if (unknown.length) {
    const names = unknown.map((name) => `"${name}"`).join(", ")
    errors.push(
      `import of ${names} cannot be resolved — only ${ALLOWED_ARTIFACT_IMPORTS.join(", ")} are available (no network, no other packages)`,
    )
  }
  if (!hasDefaultExport(source)) {
    errors.push("no `export default` found — the artifact must end in `export default function App({ data }) { … }`")
  }
  const parsed = await getBridge()
    ?.artifactCheck?.(source)
    .catch(() => undefined)
  if (parsed && !parsed.ok && parsed.error) errors.push(`syntax error: ${parsed.error}`)
  if (parsed?.ok && parsed.missing) errors.push(...parsed.missing)
  const hostFoundItSound = parsed?.ok === true && !parsed.skipped
  const unbalanced = hostFoundItSound ? null : checkBracketBalance(source)
  if (unbalanced) errors.push(unbalanced)
  return { ok: errors.length === 0, errors }
}

export const hasDefaultExport = (source: string): boolean => /\bexport\s+default\b/.test(source)

/** The modules that a source loads and the frame does not have. */
export function unknownImports(source: string): string[] {
  const names = [...source.matchAll(IMPORT_LINE), ...source.matchAll(REQUIRE_CALL)].map((match) => match[1]!)
  return [...new Set(names)].filter((name) => !ALLOWED_ARTIFACT_IMPORTS.includes(name))
}

const OPENER_OF: Readonly<Record<string, string>> = { ")": "(", "}": "{", "]": "[" }

type Mode = "code" | "line comment" | "block comment" | "'" | '"' | "`"

/** A sentence about brackets that do not match, or null. The fallback for a host without a parser. */
export function checkBracketBalance(source: string): string | null {
  const open: string[] = []
  const interpolations: number[] = []
  let mode: Mode = "code"
  let line = 1
  for (let i = 0; i < source.length; i++) {
    const char = source[i]!
    const pair = char + (source[i + 1] ?? "")
    if (char === "\n") line++
    switch (mode) {
      case "line comment":
        if (char === "\n") mode = "code"
        break
      case "block comment":
        if (pair === "*/") {
          mode = "code"
          i++
        }
        break
      case "'":
      case '"':
        if (char === "\\") skipNext()
        else if (char === mode || char === "\n") mode = "code"
        break
      case "`":
        if (char === "\\") skipNext()
        else if (char === "`") mode = "code"
        else if (pair === "${") {
          open.push("{")
          interpolations.push(open.length)
          mode = "code"
          i++
        }
        break
      case "code":
        if (pair === "//" || pair === "/*") {
          mode = pair === "//" ? "line comment" : "block comment"
          i++
        } else if (char === "'" || char === '"' || char === "`") mode = char
        else if (char === "(" || char === "{" || char === "[") open.push(char)
        else if (char in OPENER_OF) {
          const opener = open.pop()
          if (opener !== OPENER_OF[char]) {
            const found = opener ? `closing "${opener}"` : "with nothing open"
            return `unbalanced brackets near line ${line}: found "${char}" ${found} — the artifact may be truncated or malformed`
          }
          if (char === "}" && open.length + 1 === interpolations.at(-1)) {
            interpolations.pop()
            mode = "`"
          }
        }
    }

    function skipNext(): void {
      i++
      if (source[i] === "\n") line++
    }
  }
  if (mode === "block comment") return "unterminated /* block comment */ — the artifact may be truncated"
  if (mode === "`") return "unterminated `template literal` — the artifact may be truncated"
  if (!open.length) return null
  return `unclosed "${open.at(-1)}" at end of file (${countOf(open.length, "bracket")} left open) — the artifact looks truncated`
}

export function artifactCheckFailedMessage(failures: string): string {
  return `<artifact_check failed="true">
${failures}
</artifact_check>

The artifacts above failed the render check and were NOT shown to the user, so nothing broken reached them. Fix the listed problems and re-emit the FULL corrected artifact as a single \`\`\`pmr-react fence (the complete module, not a diff). Remember the constraints of the runtime: imports only from the toolkit it offers, everything self-contained, and \`export default function App({ data })\`. Do not apologise for the failure or explain it to the user; just produce the corrected artifact and finish your reply.`
}
