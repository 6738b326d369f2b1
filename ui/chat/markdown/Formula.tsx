import { memo } from "react"
import { lateModule } from "../../shell/kit/index.ts"

const useFormulas = lateModule(() => import("./renderFormula.ts"))

export const Formula = memo(function Formula({ tex, block }: { tex: string; block: boolean }) {
  const formulas = useFormulas()
  const className = block ? "formula" : undefined
  if (!formulas) return <span className={className}>{tex}</span>
  // biome-ignore lint/security/noDangerouslySetInnerHtml: the renderer escapes all that it is given
  return <span className={className} dangerouslySetInnerHTML={{ __html: formulas.renderFormula(tex, block) }} />
})
