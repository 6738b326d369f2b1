const NUMBER = /^([+-]?)([1-9]\d{0,2}([.,])\d{3}(?:\3\d{3})*|\d*)(?:[.,](\d*))?$/

/**
 * The number that somebody has written, in whichever way their language writes one: a point or a comma stands before
 * decimals, unless three digits follow it. NaN for anything else.
 */
export function readNumber(text: string): number {
  const [, sign, whole = "", , decimals = ""] = NUMBER.exec(text.replace(/[\s'’]/g, "")) ?? []
  return whole || decimals ? Number(`${sign}${whole.replace(/[.,]/g, "")}.${decimals}0`) : Number.NaN
}
