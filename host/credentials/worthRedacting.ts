import { isKeyName } from "./names.ts"

const MIN_CREDENTIAL_LEN = 8
/** For a value that does not mix both cases and digits. */
const MIN_REDACT_LEN = 12

/** Numbers, dates and versions, and the name of another variable. */
const NO_CREDENTIAL = /^(?:[\d.\s-]+|undefined|\$\{?\w+\}?)$/i

/** A login whose password is the user's name again is one that everybody knows, and `$NAME` stands for another value. */
const PASSWORD =
  /(?:\/\/|^(?=\S+@\w+\())([^\s/:]*):(?!\1@|\$)([^\s/@]+)@|\b(?:password|pass|pwd)"?\s*[=:]\s*"?(?!\$)([^\s;"']+?)(?=[\s;"']|&[\w.-]+=|$)/gi

/** How an address begins, with its host, or a path. */
const PLACE = /^(?:[a-z][\w+.-]*:\/\/[^\s/?#@]*(?=[/?#]|$)|(?:~|\.{1,2}|[a-z]:)?[\\/])/i

const FILE_NAME = /[^\\/]*\.\w{2,5}$/

/**
 * Whether a saved value is a credential, which no model reads. A `.env` file also holds ports, folders and names; hiding
 * those would turn every later "8080" or "production" into a reference. So where the name doesn't say that it is a key, it
 * has to hold a password or something that nobody would think up.
 */
export function worthRedacting(value: string, name: string): boolean {
  const text = value.trim()
  if (!isCredential(text)) return false
  if (text.search(PASSWORD) >= 0) return true
  if (PLACE.test(text)) return holdsRandom(text.replace(PLACE, "").replace(FILE_NAME, ""))
  return isKeyName(name) || wordsIn(text).some(isCredentialWord)
}

function isCredential(text: string): boolean {
  if (text.length < MIN_CREDENTIAL_LEN || NO_CREDENTIAL.test(text)) return false
  if (/[a-z]/.test(text) && /[A-Z]/.test(text) && /\d/.test(text)) return true
  return text.length >= MIN_REDACT_LEN && !/^[a-z]{1,20}$/.test(text)
}

const wordsIn = (text: string): readonly string[] => text.split(/[^A-Za-z0-9]+/)
const isCredentialWord = (word: string): boolean => /\d/.test(word) && isCredential(word)

/** Of names and words, at most the end is a number. */
export const holdsRandom = (text: string): boolean =>
  wordsIn(text).some((word) => isCredentialWord(word) && /\d(?:[A-Za-z]+\d|[a-z]*[A-Z])/.test(word))

/** Whether it leads to somebody's data. */
export const holdsLogin = (value: string): boolean => /:\/\/[^\s/@]+@/.test(value) || value.search(PASSWORD) >= 0

/** The passwords within an address or a list of settings, as programs use them. */
export const passwordsIn = (value: string): readonly string[] => {
  const found = Array.from(value.matchAll(PASSWORD), ([, , inLogin, inSettings]) => decoded(inLogin ?? inSettings!))
  return [...new Set(found)].filter((password) => isCredential(password) && password !== value)
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
