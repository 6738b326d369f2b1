const MIN_CREDENTIAL_LEN = 8
/** For a value that does not mix both cases and digits. */
const MIN_REDACT_LEN = 12
const SETTING_WORD = /^(true|false|null|undefined|yes|no|on|off)$/i
/** An address without a path, and the region of a data centre. */
const SETTING = /^(https?:\/\/[\w.-]+(:\d+)?\/?|[a-z]{2}(-[a-z]+)+-\d)$/i

/**
 * Whether a saved value looks like a credential. A `.env` file also holds ports, modes and flags; scrubbing those would
 * turn every later "8080" or "production" into a reference.
 */
export function worthRedacting(value: string): boolean {
  const text = value.trim()
  if (text.length < MIN_CREDENTIAL_LEN || /^[\d.\-\s]+$/.test(text) || SETTING_WORD.test(text)) return false
  if (SETTING.test(text)) return false
  if (/[a-z]/.test(text) && /[A-Z]/.test(text) && /\d/.test(text)) return true
  const isWord = /^[a-z]{1,20}$/.test(text)
  return text.length >= MIN_REDACT_LEN && !isWord
}
