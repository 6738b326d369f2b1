import type { AgentQuestion } from "../../../common/records/chat.ts"

/**
 * Reads the answers back out of the message that a question card has sent. Null when the text has another form, because
 * the user answered in the message box.
 */
export function givenAnswers(questions: readonly AgentQuestion[], answered: string): readonly string[] | null {
  const lines = answered.split("\n")
  const answers = questions.flatMap(({ question, header }, index) => {
    const start = `**${header || question}**: `
    return lines[index]?.startsWith(start) ? [lines[index].slice(start.length)] : []
  })
  return answers.length === questions.length && lines.length === questions.length ? answers : null
}
