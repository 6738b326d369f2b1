/** `{{env:NAME}}` stands for a saved key's value: forgiving about blanks and the case of the keyword, never about the name. */
export const KEY_REFERENCE = /\{\{\s*env\s*:\s*([A-Za-z_][A-Za-z0-9_]{0,63})\s*\}\}/gi

export const keysNamedIn = (text: string): readonly string[] =>
  [...text.matchAll(KEY_REFERENCE)].map(([, name]) => name!)
