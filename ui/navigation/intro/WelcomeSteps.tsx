import { Check } from "lucide-react"
import { cx } from "../../kit/index.ts"

const WELCOME_STEPS = ["Color", "Name", "You", "Tour", "Account"]

/** How far the welcome has come. */
export function WelcomeSteps({ step }: { step: number }) {
  return (
    <ol className="welcome-steps">
      {WELCOME_STEPS.map((name, index) => (
        <li key={name} className={cx({ done: index < step })} aria-current={index === step ? "step" : undefined}>
          {index < step ? <Check className="i i12" /> : <i />}
          {name}
        </li>
      ))}
    </ol>
  )
}
