import { useState } from "react"
import { plainText } from "../../state/chatText.ts"
import { MarkdownView } from "../markdown/MarkdownView.tsx"
import { StepLine } from "./StepLine.tsx"

const MAX_EXCERPT_CHARS = 300

/** What the agent thought: one line of it, the rest behind a press. `live`: it is thinking just now. */
export function ThoughtRow({ text, live }: { text: string; live: boolean }) {
  const [isOpen, setIsOpen] = useState(false)
  const lines = text.split("\n").filter((line) => line.trim())
  // While it thinks one sees the sentence that it is at.
  const line =
    (live
      ? lines
          .at(-1)
          ?.split(/(?<=[.!?]) +(?=\S)/)
          .at(-1)
      : lines[0]) ?? ""
  return (
    <li className={live ? "step thought running" : "step thought"}>
      <StepLine
        name={live ? "Thinking" : "Thought"}
        about={!isOpen && plainText(line.slice(0, MAX_EXCERPT_CHARS))}
        isOpen={isOpen}
        onToggle={() => setIsOpen(!isOpen)}
      />
      {isOpen && <MarkdownView text={text} streaming={live} className="small thinking" />}
    </li>
  )
}
