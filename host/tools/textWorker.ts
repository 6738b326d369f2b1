import { answerCalls } from "../worker.ts"
import { checkArtifact } from "./artifactCheck.ts"
import { wordToMarkdown } from "./documents/wordToMarkdown.ts"
import { htmlToMarkdown } from "./web/pageText.ts"

const tasks = { checkArtifact, htmlToMarkdown, wordToMarkdown }
export type TextTasks = typeof tasks

answerCalls(tasks)
