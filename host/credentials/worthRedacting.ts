const MIN_CREDENTIAL_LEN = 8
/** For a value that does not mix both cases and digits. */
const MIN_REDACT_LEN = 12
/** Numbers and dates, switches, an address without a path, and the region of a data centre. */
const SETTING =
  /^(?:[\d.+()/\s-]+|true|false|null|undefined|yes|no|on|off|https?:\/\/[\w.-]+(?::\d+)?\/?|[a-z]{2}(?:-[a-z]+)+-\d)$/i

const SECRET_NAME = /key(?!board|cloak)|token|secret|pass|pwd|credential|auth(?!or)|private|hook/i
/** What the application is built with is sent to everybody who opens its page. */
const PUBLIC_NAME = /^VITE_|(?:^|_)PUBLIC_/
/** The last word of a name tells what the value is: a key's path is no key. */
const PLACE_NAME = /(?:user|mail|ur[il]|path|dir|file|domain|host|callback)s?\d*$/i
const SETTING_NAME =
  /(?:name|user|company|title|description|database|schema|bucket|host|domain|dir|directory|folder|path|file|_address|_from|sender|region|zone|locale|language|environment|mode|level|driver|prefix|model)\d*$/i

const PLACE =
  /^(?:(?:~|\.\.?)\/|\/(?:home|Users|Volumes|tmp|var|usr|opt|etc|srv|mnt|media)\/|[A-Z]:[\\/](?:Users|Program|Windows)|(?:Africa|America|Asia|Atlantic|Australia|Europe|Indian|Pacific)\/[A-Z][a-z])[^:@"<>|]*$/
/** Mail addresses, hosts, addresses and paths. */
const PLACE_OF_WORDS = [
  /^(?:[\p{L} .-]+<)?[\w.+-]+@(?:[a-z0-9-]+\.)+[a-z]+>?$/u,
  /^(?:localhost|(?:\d+\.){3}\d+|(?:[a-z0-9-]+\.)+[a-z]{2,3}|(?:[a-z0-9-]+\.){2,}[a-z]+)(?::\d+)?$/,
  /^[a-z]+:\/\/[\w.-]+(?::\d+)?(?:\/[\w.-]+)*\/?$/,
  /^(?:\/[\w. -]+)+\/?$/,
]
const TEXT_OF_WORDS = [
  // Sentences, names of people and streets.
  /^\p{Lu}\p{Ll}[^\s@]*(?: [^\s@]+)+$/u,
  // Languages.
  /^[a-z]{2}_[A-Z]{2}[\w.-]*$/,
  // Media types and repositories.
  /^[a-z][\w.-]+\/[\w.+-]+$/,
  // Projects and their folders. Of more words a passphrase is made.
  /^[a-z]+(?:-[a-z]+){1,2}$/,
]
/** Or a number, or a date. */
const WORD = /^(?:\p{Lu}*\p{Ll}*\p{Lu}?\p{Ll}*|\d{1,5}|20\d{6}|[a-z]+\d{1,4})$/u

/**
 * Whether a saved value looks like a credential. A `.env` file also holds ports, folders and names; scrubbing those
 * would turn every later "8080" or "production" into a reference. Where the name says that it is secret, only the
 * plainest values are none.
 */
export function worthRedacting(value: string, name = ""): boolean {
  const text = value.trim()
  if (text.length < MIN_CREDENTIAL_LEN || SETTING.test(text)) return false
  if (PUBLIC_NAME.test(name) || isSetting(text, name)) return false
  if (/[a-z]/.test(text) && /[A-Z]/.test(text) && /\d/.test(text)) return true
  const isWord = /^[a-z]{1,20}$/.test(text)
  return text.length >= MIN_REDACT_LEN && !isWord
}

function isSetting(text: string, name: string): boolean {
  if (PLACE.test(text)) return PLACE_NAME.test(name) || !/pass|pwd/i.test(name)
  const isSecret = SECRET_NAME.test(name)
  if (!text.split(/[^\p{L}\p{N}]+/u).every((part) => part.length <= 20 && WORD.test(part))) return false
  if (text.split(/[,;] */).every((part) => PLACE_OF_WORDS.some((form) => form.test(part))))
    return !isSecret || PLACE_NAME.test(name)
  const isNamed = SETTING_NAME.test(name) && /^[\p{L}\p{N} .,&'()/_-]+$/u.test(text)
  return !isSecret && (isNamed || TEXT_OF_WORDS.some((form) => form.test(text)))
}
