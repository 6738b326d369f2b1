import { choice, flag, list, record, text, toolSchema } from "../../../common/tools/schema.ts"
import { machinesAreSandboxes } from "../../state/machineKind.ts"

export const subAgentsSchema = toolSchema(
  "sub_agents",
  `HELPERS OF YOUR OWN. Each one is an independent agent with the full toolset over the same working folder; it sees only the brief that you write for it. It can fetch a page by its address, but has no web_search, no browser and no connected apps. Use them when the work is bigger or more parallel than one pass, for long work while you get on with other things, or as a second pair of hands on a machine of its own. They are costly and run in parallel, at most 4 at once across the app, so size each brief to be finishable.

action "spawn" starts one agent per task, waits for them and returns their replies. With \`wait\` false it returns their ids at once, the right choice for anything long.

action "list" shows every agent, what it is doing and for how long.

action "check" shows one agent in full.

action "say" asks an agent a question or gives it more work, and waits for the answer. It keeps its own history and its machine.

action "stop" ends an agent and shuts down its machines. Do that when you are finished: an idle agent holding a machine holds real memory.`,
  {
    "action*": choice(["spawn", "list", "check", "say", "stop"]),
    tasks: list(
      record({
        "name*": text(
          'Short label, shown in the trace and used to refer to the agent, e.g. "linkedin-scrape", "contracts-2019".',
        ),
        "instructions*": text(
          "The complete, self-contained brief: the agent sees nothing else. At most 8000 characters; put text common to several tasks into shared_context.",
        ),
        model: text(
          '"claude-sonnet-5" (default, balanced), "claude-haiku-4-5" (cheap, mechanical work), "claude-opus-5-5" (genuinely hard reasoning). An id that is not found falls back to the default and says so.',
        ),
        desktop: flag(
          machinesAreSandboxes()
            ? "Give the agent the desktop tools, so that it can start a sandboxed desktop of its own with agent_desktops and drive it without touching the user's screen. Default false."
            : "Give the agent the desktop tools, so that it can start a virtual machine of its own with agent_desktops and drive it without touching the user's screen. Default false. Building a machine takes a few minutes, so combine it with wait false.",
        ),
      }),
      'For "spawn": 1 to 6 agents with non-overlapping scopes.',
    ),
    shared_context: text('For "spawn": put in front of every task of the batch. At most 8000 characters.'),
    wait: flag(
      'For "spawn": wait for the agents to finish and return their replies. Default true; false returns ids at once.',
    ),
    id: text('For "check", "say" and "stop": the agent\'s id or name.'),
    message: text('For "say": a question about what it found, or more work.'),
  },
)
