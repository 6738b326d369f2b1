import { Button } from "../../kit/index.ts"
import { answerQuestion, useAutopilotQuestions } from "./autopilotQuestions.ts"
import { CornerCard } from "./CornerCard.tsx"

/** Asks the oldest question. It stays until it is answered. */
export function AutopilotQuestionToast() {
  const [question, ...waiting] = useAutopilotQuestions((state) => state.queue)
  return (
    <CornerCard cardKey={question?.id ?? null} kind="question">
      {question && (
        <div className="grow">
          <strong>{question.task ? `"${question.task}" is asking` : "An Autopilot task is asking"}</strong>
          {waiting.length > 0 && <small> +{waiting.length} more</small>}
          <p>{question.question}</p>
          {question.detail && <small>{question.detail}</small>}
          <footer>
            <Button variant="ghost" size="sm" onClick={() => answerQuestion(question.id, false)}>
              No
            </Button>
            <Button size="sm" onClick={() => answerQuestion(question.id, true)}>
              Yes
            </Button>
          </footer>
        </div>
      )}
    </CornerCard>
  )
}
