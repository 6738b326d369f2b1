import { listOf } from "../../../common/json.ts"
import { toolError } from "../../../common/tools/result.ts"
import { flag, list, record, text, toolSchema } from "../../../common/tools/schema.ts"
import { normalizeQuestions } from "../fences/questions.ts"
import { endWithCard } from "./endWithCard.ts"
import type { PageTool } from "./pageTool.ts"

export const askUserSchema = toolSchema(
  "ask_user",
  "Ask the user one or more clarifying or decision questions in the middle of a task. It renders as an interactive card with clickable options and a free-text field. YOUR TURN ENDS when you call this - the user's answer arrives as the next user message. Use it only when you are genuinely blocked on a decision that the user must make (ambiguous requirements, destructive choices, several valid approaches), never for what files or sensible defaults can resolve. Do not call any other tools after this one in the same turn.",
  {
    "questions*": list(
      record({
        "question*": text("The complete question, ending with a question mark."),
        header: text('A very short chip label, at most about 12 characters, e.g. "Approach".'),
        multiSelect: flag("true when several options can apply at once."),
        "options*": list(
          record({
            "label*": text("Concise display text (1-5 words)."),
            description: text("What picking this means / trade-offs."),
          }),
          "2-6 distinct choices. The user can always type a custom answer instead.",
        ),
      }),
      "1-4 questions, each a distinct decision.",
    ),
  },
)

export const askUser: PageTool = {
  schemas: [askUserSchema],
  async run(_name, args, { run }) {
    const questions = normalizeQuestions(args)
    if (!questions.length) {
      return toolError(
        "ask_user needs questions:[{question, options:[{label, description?}]}] - nothing usable was provided.",
      )
    }
    const leftOut = listOf(args.questions).length - questions.length
    return endWithCard(
      run,
      { kind: "question", questions },
      `Question card shown to the user. This turn ends here; their answer arrives as the next user message.${leftOut > 0 ? ` A card holds ${questions.length} questions, so the last ${leftOut} were not asked.` : ""}`,
    )
  },
}
