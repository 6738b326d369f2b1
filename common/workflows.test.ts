import { assert, test } from "vitest"
import { agentTask, consolidateReports, fillWorkflowTemplate, stepTask } from "./workflows.ts"

const texts = { input: "IN", previous: "PREV", variables: { Notes: "N", notes: "n" } }

const templates = [
  ["{{input}} {{ Prompt }}", "IN IN"],
  ["{{previous}} {{prev}} {{TEXT}}", "PREV PREV PREV"],
  ["{{var.notes}} {{var.Notes}} {{VAR.NOTES}} {{var.other}}|", "n N N |"],
  ["{{constructor}} {{var.constructor}} {{in put}}", "{{constructor}}  {{in put}}"],
] as const

for (const [template, expected] of templates) {
  test(`fills ${template}`, () => assert.equal(fillWorkflowTemplate(template, texts), expected))
}

test("a value is put in as it is", () => {
  assert.equal(fillWorkflowTemplate("{{input}}", { ...texts, input: "$& {{previous}}" }), "$& {{previous}}")
})

test("a step without instructions works on what came before", () => {
  const step = { id: "s", type: "llm", title: "T" } as const
  assert.equal(stepTask({ ...step, instructions: " " }, texts), "PREV")
  assert.equal(stepTask({ ...step, systemPrompt: "A", mission: "B {{input}}" }, texts), "A\n\nB IN")
})

test("a sub-agent is told only what says something", () => {
  const agent = { id: "a", name: "Ada", model: "m", instructions: "Look." }
  const first = { ...texts, previous: "IN" }
  assert.equal(agentTask(agent, " ", first), "## Your investigation task\nLook.\n\n## Overall workflow input\nIN")
  const long = `${"x".repeat(100_000)} the end`
  assert.include(agentTask(agent, "", { ...texts, previous: long }), `block\n${long}`)
  const naming = { ...agent, instructions: "Check {{previous}}." }
  assert.equal(agentTask(naming, "", texts), "## Your investigation task\nCheck PREV.\n\n## Overall workflow input\nIN")
})

test("reports become one document", () => {
  const reports = [
    { name: "A", findings: " one " },
    { name: "B", findings: "two" },
  ]
  const expected = "# Team\n_Consolidated from 2 sub-agents._\n\n## A\n\none\n\n---\n\n## B\n\ntwo"
  assert.equal(consolidateReports("Team", reports), expected)
  const failed = { name: "C", error: "No credit." }
  assert.match(consolidateReports("Team", [...reports, failed]), /## C\n\n_\(sub-agent failed: No credit\.\)_$/)
  assert.throws(() => consolidateReports("Team", [failed, failed]), "No credit.")
})
