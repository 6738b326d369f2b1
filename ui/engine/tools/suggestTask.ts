import { toolError, toolOk } from "../../../common/tools/result.ts"
import { text, toolSchema } from "../../../common/tools/schema.ts"
import { normalizeSuggestedTasks } from "../fences/suggestedTasks.ts"
import type { PageTool } from "./pageTool.ts"

export const suggestTaskSchema = toolSchema(
  "suggest_task",
  'Flag an out-of-scope issue for a separate follow-up task: the kind of thing you would otherwise mention as a "by the way" at the end of your answer (dead code, missing test coverage, a stale document, a likely defect you are confident about). The user sees a chip to start as its own chat or dismiss. YOUR TURN CONTINUES - go straight back to the current task after calling this. The prompt must be self-contained, because the spawned chat has no memory of this conversation: exact file paths, and enough context to act cold. Do not flag vague observations, trivial fixes that you can do inline, or anything that needs this conversation to be understood.',
  {
    "title*": text('Under about 60 characters, imperative, e.g. "Fix stale README badge".'),
    "prompt*": text("Self-contained instructions for the spawned chat - file paths and full context included."),
    tldr: text("1-2 plain-English sentences telling the user what the task will do and why."),
  },
)

export const suggestTask: PageTool = {
  schemas: [suggestTaskSchema],
  async run(_name, args, { run }) {
    const tasks = normalizeSuggestedTasks(args)
    if (!tasks.length) {
      return toolError("suggest_task needs {title, prompt} (prompt self-contained) - nothing usable was provided.")
    }
    run.reply.addSegment({ kind: "tasks", tasks })
    const note =
      "Suggestion chip shown - the user can start or dismiss it. Continue your current task; do not mention the suggestion again."
    return toolOk({ flagged: tasks.map(({ title }) => title), note })
  },
}
