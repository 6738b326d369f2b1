// How the source of a component that a model wrote is run, in the frame that draws it and in the check before.

/** What it may import, and the global of the page that holds it. */
export const LIBRARY_GLOBALS: Readonly<Record<string, string>> = {
  react: "React",
  "react-dom": "ReactDOM",
  "react-dom/client": "ReactDOM",
  "prop-types": "PropTypes",
  recharts: "Recharts",
  "lucide-react": "LucideReact",
  "framer-motion": "Motion",
}

export const COMPILING = {
  sourceType: "module",
  presets: [
    ["react", { runtime: "classic" }],
    ["typescript", { isTSX: true, allExtensions: true }],
  ],
  plugins: ["transform-modules-commonjs"],
} as const

/**
 * What compiled code takes from its libraries although they lack it. Types, and names that it doesn't use, are gone from
 * there. A library that nobody knows lacks nothing.
 */
export function missingNames(compiled: string, membersOf: (library: string) => object | undefined): string[] {
  const missing = new Set<string>()
  for (const [, alias, library = ""] of compiled.matchAll(/^var (_\w+) = (?:\w+\()?require\("([^"]+)"\)/gm)) {
    const members = membersOf(library)
    for (const [, name = ""] of compiled.matchAll(new RegExp(`\\b${alias}\\.(\\w+)`, "g"))) {
      if (members && name !== "default" && !(name in members)) missing.add(`"${library}" has no "${name}"`)
    }
  }
  return [...missing]
}
