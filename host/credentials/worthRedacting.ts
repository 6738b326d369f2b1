const MIN_CREDENTIAL_LEN = 8
/** For a value that does not mix both cases and digits. */
const MIN_REDACT_LEN = 12
const SETTING_WORD = /^(true|false|null|undefined|yes|no|on|off)$/i
/** An address without a path, and the region of a data centre. */
const SETTING = /^(https?:\/\/[\w.-]+(:\d+)?\/?|[a-z]{2}(-[a-z]+)+-\d)$/i

const SECRET_NAME = /key|token|secret|pass|pwd|credential|auth(?!or)|private|hook/i
const SETTING_NAME =
  /(name|user|company|title|description|database|schema|bucket|host|domain|dir|directory|folder|path|file|_address|_from|sender|region|zone|locale|language|environment|mode|level|driver|prefix|model)\d*$/i

/** What shows by its form alone that it is no secret, when its parts are words. */
const SETTING_OF_WORDS = [
  /^(?:[\p{L} .-]+<)?[\w.+-]+@(?:[a-z0-9-]+\.)+[a-z]+>?$/u,
  /^(?:localhost|(?:\d+\.){3}\d+|(?:[a-z0-9-]+\.)+[a-z]{2,3}|(?:[a-z0-9-]+\.){2,}[a-z]+)(?::\d+)?$/,
  /^[a-z]+:\/\/[\w.-]+(?::\d+)?(?:\/[\w.-]+)*\/?$/,
  /^(?:~|\.\.?)?(?:\/[\w. -]+)+\/?$/,
]
const PLACE =
  /^(?:\/(?:home|Users|Volumes|tmp|var|usr|opt|etc|srv|mnt|media)\/|[A-Z]:[\\/](?:Users|Program|Windows)|(?:Africa|America|Asia|Atlantic|Australia|Europe|Indian|Pacific)\/[A-Z][a-z])[^:@"<>|]*$/
const WORD = /^(?:\p{Lu}*\p{Ll}*\p{Lu}?\p{Ll}*|\d{1,5}|[a-z]+\d{1,4})$/u

/**
 * Whether a saved value looks like a credential. A `.env` file also holds ports, folders and names; scrubbing those
 * would turn every later "8080" or "production" into a reference. Where the name says that it is secret, only the
 * plainest values are none.
 */
export function worthRedacting(value: string, name = ""): boolean {
  const text = value.trim()
  if (text.length < MIN_CREDENTIAL_LEN || /^[\d.\-\s]+$/.test(text) || SETTING_WORD.test(text)) return false
  if (SETTING.test(text) || (!SECRET_NAME.test(name) && isSetting(text, name))) return false
  if (/[a-z]/.test(text) && /[A-Z]/.test(text) && /\d/.test(text)) return true
  const isWord = /^[a-z]{1,20}$/.test(text)
  return text.length >= MIN_REDACT_LEN && !isWord
}

function isSetting(text: string, name: string): boolean {
  if (PLACE.test(text)) return true
  const isOfWords = text.split(/[^\p{L}\p{N}]+/u).every((part) => part.length <= 20 && WORD.test(part))
  const isNamed = SETTING_NAME.test(name) && /^[\p{L}\p{N} .,&'()/_-]+$/u.test(text)
  return isOfWords && (isNamed || SETTING_OF_WORDS.some((form) => form.test(text)))
}
