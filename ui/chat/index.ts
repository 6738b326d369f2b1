/**
 * The chat: `ChatPane` is one conversation, made of `transcript/` (what was said and done), `cards/` (what the agent asks
 * and shows), `composer/` (what the user writes) and `artifacts/` (what was made, beside it). Pure rules are imported from
 * their own files, so that nobody loads the chat for them.
 */
export { ArtifactPanel } from "./artifacts/ArtifactPanel.tsx"
export { ChatPane } from "./ChatPane.tsx"
export { MessageComposer } from "./composer/MessageComposer.tsx"
export { isDictationAvailable } from "./dictation/useDictation.ts"
export { MarkdownView } from "./markdown/MarkdownView.tsx"
export { EffortPicker } from "./pickers/EffortPicker.tsx"
export { ModelPicker } from "./pickers/ModelPicker.tsx"
export { MessageList } from "./transcript/MessageList.tsx"
export { ToolStepList } from "./transcript/ToolStepList.tsx"
