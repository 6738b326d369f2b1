import { useState } from "react"
import { cx } from "../../shell/kit/index.ts"
import { isLongText } from "./messageHeights.ts"

/**
 * What the user wrote, as it was typed; only the names before the answers of a question card stand out. Of a pasted file
 * the beginning shows, so that the answer is not far away.
 */
export function SaidText({ text }: { text: string }) {
  const [isWhole, setIsWhole] = useState(false)
  const isLong = isLongText(text)
  return (
    <>
      <p className={cx({ folded: isLong && !isWhole })}>
        {text.split(/(?<=^|\n)(\*\*[^*\n]+\*\*)(?=: )/).map((part, index) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: what was sent does not change
          index % 2 ? <b key={index}>{part.slice(2, -2)}</b> : part,
        )}
      </p>
      {isLong && (
        <button type="button" className="link" aria-expanded={isWhole} onClick={() => setIsWhole(!isWhole)}>
          {isWhole ? "Show less" : "Show all"}
        </button>
      )}
    </>
  )
}
