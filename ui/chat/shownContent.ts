// What a pane shows of its chat, with Markdown and all cards: a piece that a window need not wait for at its start.
export { SidePanel } from "./SidePanel.tsx"
export { MessageList } from "./transcript/MessageList.tsx"
