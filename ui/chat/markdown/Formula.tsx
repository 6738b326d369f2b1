import { memo } from "react"
import { lateModule } from "../../kit/index.ts"

const useFormulas = lateModule(() => import("./renderFormula.ts"))

export const Formula = memo(function Formula({ tex, block }: { tex: string; block: boolean }) {
  const html = useFormulas()?.renderFormula(tex, block)
  const marks = block ? "$$" : "$"
  const fields = { dir: "ltr", className: block ? "formula" : undefined, "data-tex": marks + tex + marks }
  if (!html) return <span {...fields}>{tex}</span>
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the renderer escapes all that it is given
  return <span {...fields} dangerouslySetInnerHTML={{ __html: html }} />
})
