import { answerCalls } from "../worker.ts"
import { checkArtifact } from "./artifactCheck.ts"
import { htmlToMarkdown } from "./pageText.ts"
import { wordToMarkdown } from "./wordText.ts"

const tasks = { checkArtifact, htmlToMarkdown, wordToMarkdown }
export type TextTasks = typeof tasks

answerCalls(tasks)
