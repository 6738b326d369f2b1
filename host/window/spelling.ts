import type { Shell } from "../shell/shell.ts"

/** Before the browser starts. macOS checks spelling in the languages that its user has chosen there. */
export function chooseSpellingLanguage({ life, spelling }: Shell): void {
  if (life.platform === "darwin") return
  try {
    spelling.use(spellingLanguage(life.locale || "en-US", spelling.offered()))
  } catch (error) {
    console.warn("spellchecker language setup failed; using the default", (error as Error).message)
  }
}

export function spellingLanguage(locale: string, offered: readonly string[]): string {
  const base = (language: string) => language.split("-")[0]
  if (offered.includes(locale)) return locale
  return offered.find((language) => base(language) === base(locale)) ?? "en-US"
}
