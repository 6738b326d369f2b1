/** Inline code ends with its paragraph at the latest. */
export const INLINE_CODE = /(?<!`)(?<ticks>`+)(?!`)(?:.|\n(?![ \t]*\n))*?(?<!`)\k<ticks>(?!`)/
