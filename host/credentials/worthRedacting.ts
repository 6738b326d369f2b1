const MIN_CREDENTIAL_LEN = 8
/** For a value that does not mix both cases and digits. */
const MIN_REDACT_LEN = 12

const PASSWORD_NAME = /pass|pwd|pw$|phrase|mnemonic|wifi$/i
const SECRET_NAME = /key(?!board|cloak)|token|secret|cred|auth(?!or)|(?<!^go)private|hook/i
/** What the application is built with is sent to everybody who opens its page. */
const PUBLIC_NAME = /^VITE_|(?:^|_)PUBLIC_/
/** The last word of a name tells what the value is: a key's path is no key. Whoever knows a hook may call it. */
const SETTING_NAME =
  /(?:(?<!^(?:app_)?pass[a-z]*_[eg]?)(?:user|mail)|(?<!hook_?)ur[il]|path|dir|file|domain|host|region|callback|redirect|issuer|audience|realm|client|provider|scope|type|mode|prefix|header|cookie|lifetime|expir\w*)s?\d*$/i

const NUMBERS = /^[\d.,+()/\s-]+$/
/** A word, or the name of another variable. */
const PLAIN = /^(?:\p{L}\p{Ll}{0,10}|\p{Lu}{1,11}|\$[A-Z\d_]+|\$\{.+\})$/u
const PATH = /^(?:(?:~|\.\.?)\/|\/(?:home|Users|Volumes|tmp|var|usr|opt|etc|srv|mnt|media)\/|[A-Z]:[\\/])[^:@"<>|]*$/
const ADDRESS_OR_PATH = /^(?:[a-z][\w+.-]*:)?[./]/i
const ADDRESS_OF_WORDS = /^https?:\/\/[\w.-]+(?::\d+)?(?:\/(?:[a-z-]+|v\d+)?)*$/

/** Of all that settings are made of, none looks like this. */
const RANDOM = /^(?:(?=.*\d)(?=.*[a-z])(?=.*[A-Z#$!?%^&]).{8,}|(?=.*\d)(?=.*[A-Za-z]).{16,}|[A-Za-z]{21,})$/
/** As mail services issue them. */
const APP_PASSWORD = /^(?:[a-z]{4} ){3}[a-z]{4}$/
/** A password that is the name of the user, the host or the database again is the one that everybody knows. */
const LOGIN =
  /(?:\/\/|^(?=\S+@\w+\())([^\s/:"]*):(?!\1@|\$[A-Z\d_]+@|\$\{|([^\s/"@]+)@(?:\2\b|[^\s/]*\/\2(?![^\W_])))([^\s/"]+)@/g
const NAMED_SECRET =
  /(?:^|[?&;"\s])[\w.-]*(?:(?<!ssl|sort.?)key|token|secret|password|pass|pwd|sig)(?:=|"\s*:\s*)"?(.+?)(?=[;"]|[&\s][\w.-]+=|$)/gi
const REQUEST_TARGET = /^https?:\/\/[^\s/?#]+([^\s#]+)/

/**
 * Whether a saved value looks like a credential. A `.env` file also holds ports, folders and names; scrubbing those
 * would turn every later "8080" or "production" into a reference. Where the name says that it is secret, only the
 * plainest values are none; elsewhere it has to be one to be seen.
 */
export function worthRedacting(value: string, name = ""): boolean {
  const text = value.trim()
  if (text.length < MIN_CREDENTIAL_LEN || (PUBLIC_NAME.test(name) && text.search(LOGIN) < 0)) return false
  if (!name) return isIssued(text)
  const said = SETTING_NAME.test(name) ? "" : name
  const isPassword = PASSWORD_NAME.test(said)
  if (PATH.test(text) && !isPassword) return false
  if (!isPassword && !SECRET_NAME.test(said)) return holdsCredential(text)
  return !PLAIN.test(text) && !ADDRESS_OF_WORDS.test(text) && (isPassword || !NUMBERS.test(text))
}

function isIssued(text: string): boolean {
  if (NUMBERS.test(text) || text.toLowerCase() === "undefined") return false
  if (/[a-z]/.test(text) && /[A-Z]/.test(text) && /\d/.test(text)) return true
  return text.length >= MIN_REDACT_LEN && !/^[a-z]{1,20}$/.test(text)
}

const holdsCredential = (text: string): boolean =>
  holdsRandom(text) || APP_PASSWORD.test(text) || text.search(LOGIN) >= 0 || credentialsIn(text).length > 0

const holdsRandom = (text: string): boolean =>
  text
    .split(ADDRESS_OR_PATH.test(text) ? /\/[^/?@]*\.\w{2,4}$|[^A-Za-z0-9]+/ : /[-\s_./:=,@+]+/)
    .some((run) => RANDOM.test(run))

/**
 * What is secret in an address or in a list of settings, by where it stands there. Programs print it alone, or with
 * another database behind it; hosts and users stand in many texts. Whoever knows where a hook is may call it.
 */
export function credentialsIn(value: string, name = ""): string[] {
  const secrets = [...value.matchAll(LOGIN), ...value.matchAll(NAMED_SECRET)]
    .map((found) => decoded(found.at(-1)!))
    .filter((one) => worthRedacting(one, "PASSWORD"))
  const [, target = ""] = REQUEST_TARGET.exec(value) ?? []
  const isHook = /hook/i.test(name + target) && /^(?=.*\d).{12,}$/.test(target) && !ADDRESS_OF_WORDS.test(value)
  return [...new Set(isHook || holdsRandom(target) ? [...secrets, target] : secrets)].filter((one) => one !== value)
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
