import type { Workflow, WorkflowStep } from "../../../common/records/automation.ts"

const SMALL_MODEL = "claude-haiku-4-5"
const LARGE_MODEL = "claude-sonnet-4-6"

function team(title: string, outputFile: string, tasks: Readonly<Record<string, string>>): WorkflowStep {
  const agents = Object.entries(tasks).map(([name, instructions]) => ({
    id: name.toLowerCase(),
    name,
    model: SMALL_MODEL,
    instructions,
  }))
  return { id: "team", type: "subagent", title, agents, outputFile, synthesize: true }
}

function single(title: string, model: string, maxRounds: number, instructions: string): WorkflowStep {
  return { id: title.toLowerCase().replaceAll(" ", "-"), type: "llm", title, model, maxRounds, instructions }
}

const sample = { builtin: false, createdAt: 0, updatedAt: 0 }

export const revenueDigest: Workflow = {
  ...sample,
  id: "demo.weekly-revenue-digest",
  name: "Weekly revenue digest",
  description: "Gathers the week's signals and writes one page about them.",
  steps: [
    {
      ...team("Gather signals", "_research/signals.md", {
        Pipeline: "List the deals that were won, lost or moved this week, with their amounts.",
        Billing: "Compare this week's invoices and cancellations with those of the week before.",
        Support: "Find the customers whose tickets suggest that they may leave.",
      }),
      maxRounds: 6,
      requiresApproval: true,
    },
    single(
      "Write the digest",
      LARGE_MODEL,
      8,
      "Write a digest of one page from the signals, the largest change first.",
    ),
  ],
}

const contractIntake: Workflow = {
  ...sample,
  id: "demo.contract-intake",
  name: "Contract intake review",
  description: "Sorts a new contract, reviews it from three sides and writes the memo.",
  steps: [
    single("Triage", SMALL_MODEL, 3, "Say what kind of contract this is, who the parties are and how urgent it is."),
    team("Review", "_research/review.md", {
      Commercial: "Check prices, payment terms, renewal and termination.",
      Liability: "Check warranties, indemnities and the limits of liability.",
      Privacy: "Check which personal data is handled, where, and by whom.",
    }),
    single("Write the memo", LARGE_MODEL, 8, "Write a memo: what to accept, what to negotiate and what to refuse."),
  ],
}

export const competitorWatch: Workflow = {
  ...sample,
  id: "demo.competitor-watch",
  name: "Competitor watch",
  description: "Looks for what competitors have changed and says what matters.",
  steps: [
    team("Look around", "_research/watch.md", {
      Products: "List what competitors have released or announced.",
      Pricing: "List the changes to their prices and plans.",
      Hiring: "Say what their open positions reveal about their plans.",
    }),
    single("Write the brief", LARGE_MODEL, 6, "Write a short brief with the three changes that matter most to us."),
  ],
}

export const demoWorkflows: readonly Workflow[] = [revenueDigest, contractIntake, competitorWatch]
