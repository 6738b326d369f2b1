import type { AgentQuestion } from "../../../common/records/chat.ts"

/** The message that a question card sends: one line a question, with the chosen options and what was typed. */
export function formatQuestionAnswers(
  questions: readonly AgentQuestion[],
  chosen: readonly (readonly string[] | undefined)[],
  typed: readonly (string | undefined)[],
): string {
  return questions
    .map(({ question, header }, index) => {
      const answers = [...(chosen[index] ?? []), typed[index]?.trim()].filter(Boolean)
      return `**${header || question}**: ${answers.join("; ") || "(no selection)"}`
    })
    .join("\n")
}
