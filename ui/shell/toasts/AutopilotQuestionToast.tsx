import { useId } from "react"
import { Answers, AskedText } from "../../kit/index.ts"
import { answerQuestion, useAutopilotQuestions } from "./autopilotQuestions.ts"
import { CornerCard } from "./CornerCard.tsx"

/** Asks the oldest question. It stays until it is answered. */
export function AutopilotQuestionToast() {
  const [question, ...waiting] = useAutopilotQuestions((state) => state.queue)
  const id = useId()
  return (
    <CornerCard cardKey={question?.id ?? null} kind="question">
      {question && (
        <div className="grow">
          <header>
            <strong>{question.task ? `"${question.task}" is asking` : "An Autopilot task is asking"}</strong>
            {waiting.length > 0 && <small> +{waiting.length} more</small>}
          </header>
          <p id={id} className="asked">
            {question.question}
          </p>
          {question.detail && <AskedText id={`${id}-detail`} text={question.detail} />}
          <footer>
            <Answers
              refuse="No"
              agree="Yes"
              about={`${id} ${id}-detail`}
              size="sm"
              onAnswer={(yes) => answerQuestion(question.id, yes)}
            />
          </footer>
        </div>
      )}
    </CornerCard>
  )
}
