import type { ITerminalOptions, ITheme } from "@xterm/xterm"

/** The background is clear, so that the tile shows through. */
const TERMINAL_THEME: ITheme = {
  background: "rgba(0,0,0,0)",
  foreground: "#d6d6d6",
  cursor: "#e8e8e8",
  cursorAccent: "#0c0c0c",
  selectionBackground: "rgba(106,212,163,0.30)",
  black: "#0c0c0c",
  red: "#E5728A",
  green: "#6AD4A3",
  yellow: "#E6B45C",
  blue: "#7AA2F7",
  magenta: "#B8A4FF",
  cyan: "#82C8E5",
  white: "#d6d6d6",
  brightBlack: "#6B7280",
  brightRed: "#E5728A",
  brightGreen: "#82E8B8",
  brightYellow: "#E6B45C",
  brightBlue: "#9CC0FF",
  brightMagenta: "#C9BBFF",
  brightCyan: "#A7DBF0",
  brightWhite: "#EEF1F4",
}

const TERMINAL_FONT_STACK =
  '"IBM Plex Mono", "Geist Mono", "JetBrains Mono", "Cascadia Code", Consolas, ui-monospace, monospace'

export const terminalOptions: ITerminalOptions = {
  fontFamily: TERMINAL_FONT_STACK,
  fontWeightBold: 600,
  fontSize: 13,
  lineHeight: 1,
  theme: TERMINAL_THEME,
  scrollback: 10_000,
  allowTransparency: true,
  convertEol: false,
  // Markers of lines count as proposed.
  allowProposedApi: true,
}
