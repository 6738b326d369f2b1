import { memo, useRef } from "react"
import { cx, lateModule } from "../../kit/index.ts"
import { CopyButton } from "./CopyButton.tsx"
import { codePieces } from "./codePieces.ts"
import { KeptSelection } from "./KeptSelection.tsx"

const useHighlighting = lateModule(() => import("./highlightCode.ts"))
/** One line of so much text is data, and colouring it would hold up the page. */
const MAX_CHARS = 60_000

/** `label`: its language, behind which models also write the name of its file: "ts src/app.ts". */
export function CodeBlock({ code, label }: { code: string; label: string }) {
  const language = label.split(/[\s{:,]/)[0]!.toLowerCase()
  const isNamed = label.length > language.length
  return (
    <figure dir="ltr" className={cx("code", isNamed && "named")}>
      <figcaption>
        {isNamed ? (
          <span className="cut" title={label}>
            {label}
          </span>
        ) : (
          language
        )}{" "}
        <CopyButton text={() => code} className="small" />
      </figcaption>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
      <pre tabIndex={0}>
        <code>
          {language
            ? codePieces(code).map((piece, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a piece stays where it is
                <ColouredCode key={index} code={piece} language={language} />
              ))
            : code}
        </code>
      </pre>
    </figure>
  )
}

const ColouredCode = memo(function ColouredCode({ code, language }: { code: string; language: string }) {
  const highlighting = useHighlighting()
  const piece = useRef<HTMLSpanElement>(null)
  const html = code.length < MAX_CHARS ? highlighting?.highlightCode(code, language) : null
  return (
    // The colours may come later than the code, and by themselves.
    <KeptSelection within={piece}>
      <span ref={piece}>
        {/* biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes all that it is given */}
        {html ? <span dangerouslySetInnerHTML={{ __html: html }} /> : code}
      </span>
    </KeptSelection>
  )
})
