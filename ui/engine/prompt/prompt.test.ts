import { assert, test } from "vitest"
import { featuredModels } from "../../models/featuredModels.ts"
import { buildAssistantSystemPrompt } from "./assistantPrompt.ts"
import { documentEditingPrompt } from "./documentEditing.ts"
import { buildSystemPrompt, type SystemPromptInputs } from "./systemPrompt.ts"
import { apiKeysBlock, workspaceAppsBlock } from "./workspaceSections.ts"

const headings = (text: string) => text.match(/^#{1,2} .*$/gm) ?? []

const full: SystemPromptInputs = {
  folder: "/work",
  playbook: "Step 1",
  model: { name: "M", provider: "P" },
  memory: { index: "", recalled: "", autoCapture: false },
  permissionMode: "plan",
  environment: { time: "It is Monday.", platform: "darwin" },
}

test("the sections stand in their order, one blank line apart", () => {
  const prompt = buildSystemPrompt(full)
  assert.deepEqual(headings(prompt), [
    "## Environment",
    "## Working style",
    "## Scope — do what was asked",
    "## Planning and the task list",
    "## Grounding and professional rigor",
    "## Seeing a turn through",
    "## Verifying your work",
    "## Reporting the result",
    "## Your tools — use them, don't guess",
    "## Doing repetitive work in one call",
    "## Connected command-line tools",
    "## Tool permissions (this chat)",
    "## Memory",
    '## Flagging follow-up tasks ("by the way…")',
    "## Artifacts and saved documents",
    "## This turn’s model",
    "## Active playbook",
  ])
  assert.notMatch(prompt, /\n{3}| $/m)
  for (const part of ["PLAN-FIRST", "You are on macOS: ", "running as M (P).", "The vault is currently empty"]) {
    assert.include(prompt, part)
  }
})

test("what is not known is left out", () => {
  const prompt = buildSystemPrompt({ folder: "", permissionMode: "bypass", environment: { platform: "win32" } })
  for (const absent of ["working folder is", "## Tool perm", "## Memory", "## This turn", "## Active"]) {
    assert.notInclude(prompt, absent)
  }
  assert.include(prompt, "## Environment\n You are on Windows:")
  assert.include(buildSystemPrompt({ folder: "" }), "You are in auto mode")
})

test("the Assistant knows every model that can be chosen, and no other", () => {
  const prompt = buildAssistantSystemPrompt(full)
  assert.include(headings(prompt), "# The Pelmora product — your reference")
  const reference = prompt.slice(
    prompt.indexOf("## The models, in plain language"),
    prompt.indexOf("## Reasoning levels"),
  )
  for (const model of featuredModels) {
    if (model.id !== "auto") assert.equal(reference.includes(`- ${model.name}:`), !model.retired, model.name)
  }
})

test("apps and keys are listed by name, and left out when there are none", () => {
  const apps = workspaceAppsBlock(["zz_own", "gmail", "gmail"])
  assert.deepEqual(
    apps.match(/^- .*$/gm)?.map((line) => line.split(" — ")[0]),
    ["- **Gmail**", "- `zz_own`"],
  )
  assert.equal(workspaceAppsBlock([]), "")
  const keys = apiKeysBlock([
    { label: "Stripe", host: "", names: ["B", "A"] },
    { label: "None", host: "x", names: [] },
  ])
  assert.include(keys, "- **Stripe**: A, B\n\n")
  assert.notInclude(keys, "None")
  assert.equal(apiKeysBlock([{ label: "None", host: "x", names: [] }]), "")
})

test("a document that is shared for reading is not said to be editable", () => {
  const prompt = documentEditingPrompt({ title: "T", file: "t.docx", kind: "docx" }, true)
  assert.include(prompt, "Do not change it")
  assert.notInclude(prompt, "edit_docx")
})

for (const [kind, heading, tool] of [
  [undefined, "## Library document editing", "edit_file"],
  ["markdown", "## Library document editing", "valid GitHub-flavoured Markdown"],
  ["docx", "## Library document editing (Word)", "edit_docx"],
  ["pdf", "## Library document editing (PDF)", "edit_pdf"],
  ["video", "## Library document editing (video)", "render_video"],
] as const) {
  test(`a ${kind ?? "plain"} document is edited with ${tool}`, () => {
    const prompt = documentEditingPrompt({ title: "T", file: "t.x", ...(kind && { kind }) })
    assert.deepEqual(headings(prompt), [heading])
    for (const part of [tool, '"T" (`t.x`)', "Do not paste the document"]) assert.include(prompt, part)
  })
}
