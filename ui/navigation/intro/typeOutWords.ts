const WORD_MS = 24

/** Hands over a text word by word; at once where nobody watches. Answers how to stop. */
export function typeOutWords(text: string, onWords: (words: string) => void, onEnd: () => void, delayMs = 0) {
  if (document.hidden) {
    onWords(text)
    onEnd()
    return () => undefined
  }
  const words = text.match(/\S*\s?/g)?.filter(Boolean) ?? []
  let next = 0
  const write = () => {
    if (next < words.length) onWords(words[next++]!)
    if (next < words.length) timer = setTimeout(write, WORD_MS)
    else onEnd()
  }
  let timer = setTimeout(write, delayMs)
  return () => clearTimeout(timer)
}
