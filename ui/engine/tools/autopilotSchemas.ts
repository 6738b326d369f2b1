import { flag, text, toolSchema } from "../../../common/tools/schema.ts"

export const autopilotToolSchemas = [
  toolSchema(
    "write_task",
    "Create an Autopilot task: a small program that runs on its own (on a schedule, when a file arrives in a folder, on a hotkey, or when the user presses Run), using only the capabilities that it declares in `needs`. Use it for things the user wants done repeatedly or unattended. Before you write one, read the capability concept file `qbf-capabilities/tools/autopilot.md` for the contract: a module of the shape `export default { name, needs, triggers, budget, async run(ctx, event) }` with the `ctx` interface (files, a browser of its own, ai, apps, store, confirm, notify, log). The runtime validates the source, and the user sees an approval sheet derived from `needs` and `triggers`; this call waits for their decision and returns it. Declare only what the task truly needs: one that asks for more than the job requires gets declined.",
    {
      "source*": text(
        "The complete task module as script source, starting with `export default {`. No imports: everything the task may use is on `ctx`.",
      ),
      run_now: flag("Run it once immediately after the user approves. Default false."),
    },
  ),
  toolSchema(
    "autopilot_status",
    'See what Autopilot is doing: every task with its approval state, its triggers and its last run, whether Autopilot is paused, and the recent audit lines in plain sentences (what ran, what it touched, what it asked). Use it to answer "what ran while I was away", to check on a task you wrote, or before you write a task that might already exist.',
    {},
  ),
]
