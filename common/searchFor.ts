/** How a text is compared in a search: whatever looks alike is alike, in capitals or not, and however its letters are stored. */
export function searchForm(text: string): string {
  if (/^[\0-\x7f]*$/.test(text)) return text.toLowerCase()
  return inSmallLetters(text.normalize("NFKC"))
}

/** Some letters only become alike as capitals, which have no accents in Greek. Russian has "ё" and "е" for one letter. */
export const inSmallLetters = (text: string): string =>
  text
    .toUpperCase()
    .toLowerCase()
    // The Turkish "İ" leaves its dot behind, and the Greek "σ" has another form at the end of a word.
    .replaceAll("i\u0307", "i")
    .replaceAll("ς", "σ")
    .replace(/[ё\p{Script=Greek}]\p{M}*/gu, (letter) => letter.normalize("NFD").replace(/\p{M}/gu, ""))

/** Answers whether one of an entry's texts is meant by what somebody has typed above a list. An empty search finds all. */
export function searchFor(typed: string): (...texts: readonly string[]) => boolean {
  const wanted = searchForm(typed)
  return (...texts) => texts.some((text) => searchForm(text).includes(wanted))
}
