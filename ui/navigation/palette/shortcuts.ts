interface ShortcutGroup {
  readonly title: string
  readonly items: readonly (readonly [label: string, keys: string])[]
}

export const KEYBOARD_SHORTCUTS: readonly ShortcutGroup[] = [
  {
    title: "Navigation",
    items: [
      ["Sessions", "Ctrl+1"],
      ["Library", "Ctrl+2"],
      ["Settings", "Ctrl+3"],
      ["Fork Tree", "Ctrl+4"],
      ["Memory", "Ctrl+5"],
      ["Workflows", "Ctrl+Alt+W"],
      ["Command palette", "Ctrl+K"],
      ["Toggle projects sidebar", "Ctrl+B"],
    ],
  },
  {
    title: "Chat & branching",
    items: [
      ["New chat", "Ctrl+N"],
      ["Send message", "Enter"],
      ["New line", "Shift+Enter"],
      ["Edit message → fork", "Hover · Edit"],
      ["Fork from a message", "Hover · Fork"],
      ["Slash commands", "/"],
    ],
  },
  {
    title: "Help",
    items: [
      ["Assistant", "Ctrl+J"],
      ["Quick actions", "Ctrl+Shift+Space"],
      ["Keyboard shortcuts", "Ctrl+Shift+?"],
      ["Close overlay", "Esc"],
    ],
  },
]
