import type { ChatArtifact } from "../../../common/records/chat.ts"
import { sampleCards, sampleChart } from "./sampleArtifacts.ts"

export interface PreviewTool {
  readonly name: string
  readonly label: string
  readonly detail: string
  readonly ms: number
}

export type PreviewStep =
  | { readonly step: "thinking" | "say"; readonly text: string }
  | { readonly step: "tools"; readonly title: string; readonly tools: readonly PreviewTool[] }
  | { readonly step: "artifact"; readonly artifact: Pick<ChatArtifact, "title" | "kind" | "source"> }

type Topic = "visual" | "research" | "code" | "other"

const topicWords: readonly [Topic, RegExp][] = [
  ["visual", /\b(chart|graph|dashboard|visual\w*|plot|design|ui|interface|page|app)\b/i],
  ["research", /\b(research|find|search|compare|sources?|summari[sz]e|read|review|analy[sz]e)\b/i],
  ["code", /\b(code|bug|function|test|refactor|script|typescript|python|build|fix)\b/i],
]

/** What the page answers when there is no application behind it, so that it can be looked at in any browser. */
export function previewScript(text: string): readonly PreviewStep[] {
  return scripts[topicWords.find(([, words]) => words.test(text))?.[0] ?? "other"]
}

const ending =
  "\n\nThis is a preview: the answers are written in advance, and nothing reaches your files, the web or a model."

const scripts: Readonly<Record<Topic, readonly PreviewStep[]>> = {
  visual: [
    { step: "thinking", text: "They want to see something. A small, live view says more than a description." },
    {
      step: "tools",
      title: "Tools",
      tools: [
        { name: "read_file", label: "Read file · engagement.csv", detail: "7 rows", ms: 700 },
        { name: "view_artifact", label: "View artifact", detail: "Looks right at 900 px", ms: 900 },
      ],
    },
    { step: "say", text: "Here are the last seven days, and the plan as cards. Both redraw when their panel changes." },
    { step: "artifact", artifact: { title: "Live engagement", kind: "html", source: sampleChart } },
    { step: "artifact", artifact: { title: "Plans at a glance", kind: "react", source: sampleCards } },
    { step: "say", text: `Sunday is the strongest day so far.${ending}` },
  ],
  research: [
    { step: "thinking", text: "I should look at the sources before I say anything about them." },
    {
      step: "tools",
      title: "Tools",
      tools: [
        { name: "web_search", label: "Web search · recent figures", detail: "5 sources", ms: 1100 },
        { name: "fetch_url", label: "Fetch page · the primary source", detail: "12 pages of text", ms: 800 },
      ],
    },
    {
      step: "say",
      text: `In the application I would now give you the findings, each with the place it comes from, and say which of them I could not verify.${ending}`,
    },
  ],
  code: [
    { step: "thinking", text: "Reproduce it first, then change one thing, then run the tests." },
    {
      step: "tools",
      title: "Tools",
      tools: [
        { name: "grep", label: "Search files · the failing name", detail: "3 matches", ms: 500 },
        { name: "edit_file", label: "Edit file · src/report.ts", detail: "1 passage", ms: 600 },
        { name: "run_shell", label: "Run command · npm test", detail: "42 passed", ms: 1400 },
      ],
    },
    {
      step: "say",
      text: `In the application I would now have changed the file in your working folder, run your tests and told you what they said.${ending}`,
    },
  ],
  other: [
    { step: "thinking", text: "A short, plain answer." },
    {
      step: "say",
      text: `Hello. Ask for a chart, for research or for a change in some code to see how an answer looks.${ending}`,
    },
  ],
}
