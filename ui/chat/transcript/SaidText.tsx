/** What the user wrote, as it was typed; only the names before the answers of a question card stand out. */
export function SaidText({ text }: { text: string }) {
  return (
    <p>
      {text.split(/(?<=^|\n)(\*\*[^*\n]+\*\*)(?=: )/).map((part, index) =>
        // biome-ignore lint/suspicious/noArrayIndexKey: what was sent does not change
        index % 2 ? <b key={index}>{part.slice(2, -2)}</b> : part,
      )}
    </p>
  )
}
