import { answerCalls } from "../worker.ts"
import { checkArtifact } from "./artifactCheck.ts"
import { slidesToMarkdown } from "./documents/slidesToMarkdown.ts"
import { wordToMarkdown } from "./documents/wordToMarkdown.ts"
import { workbookToMarkdown } from "./documents/workbookToMarkdown.ts"
import { mergeClearly } from "./mergeClearly.ts"
import { shownChanges } from "./shownChanges.ts"
import { htmlToMarkdown } from "./web/pageText.ts"

const tasks = {
  checkArtifact,
  htmlToMarkdown,
  mergeClearly,
  shownChanges,
  slidesToMarkdown,
  wordToMarkdown,
  workbookToMarkdown,
}
export type TextTasks = typeof tasks

answerCalls(tasks)
