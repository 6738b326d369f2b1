/**
 * The chat: `ChatPane` is one conversation, made of `transcript/` (what was said and done), `cards/` (what the agent asks
 * and shows), `composer/` (what the user writes) and `artifacts/` (what was made, beside it).
 */
export { ArtifactPanel } from "./artifacts/ArtifactPanel.tsx"
export { ChatPane } from "./ChatPane.tsx"
export { MessageComposer } from "./composer/MessageComposer.tsx"
export { MarkdownView } from "./markdown/MarkdownView.tsx"
export { MessageList } from "./transcript/MessageList.tsx"
export { ToolStepList } from "./transcript/ToolStepList.tsx"
