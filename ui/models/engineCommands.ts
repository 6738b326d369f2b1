/** What becomes of a slash command that the user types into a chat of a command-line engine. */
export interface CliSlashCommand {
  readonly name: string
  readonly description: string
  /** Answered by the page, sent to the tool as typed, or only possible in a terminal. */
  readonly handling: "local" | "send" | "unsupported"
  /** The answer to an unsupported command. */
  readonly note?: string
}

export const claudeSlashCommands: readonly CliSlashCommand[] = [
  local("/context", "Show context usage for this chat"),
  local("/usage", "Show usage and cost for this chat"),
  local("/cost", "Show cost for this chat"),
  local("/stats", "Show usage stats for this chat"),
  local("/clear", "Start a fresh Claude conversation (keeps this transcript)"),
  send("/loop", "Run a prompt or command repeatedly on an interval"),
  send("/code-review", "Review the current diff for bugs and cleanups"),
  send("/security-review", "Security review of pending changes on the branch"),
  send("/review", "Review a pull request"),
  send("/simplify", "Simplify and clean up the changed code"),
  send("/init", "Analyze the working folder and create CLAUDE.md"),
  send("/verify", "Build and run the app to confirm a change works"),
  send("/run", "Launch and drive the project app to see a change working"),
  send("/run-skill-generator", "Record how to build/launch this app as a reusable skill"),
  send("/deep-research", "Multi-source fact-checked research report"),
  send("/batch", "Decompose a big change into parallel worktree units"),
  send("/debug", "Enable debug logging and troubleshoot issues"),
  send("/claude-api", "Load Claude API reference for your language"),
  send("/fewer-permission-prompts", "Build a tool allowlist from your transcripts"),
  unsupported("/model", "Switch model", "Use the model dropdown under the message bar instead."),
  unsupported(
    "/effort",
    "Set reasoning effort",
    "Use the effort dropdown under the message bar instead - Ultracode is its top level.",
  ),
  unsupported(
    "/compact",
    "Compact the conversation to free context",
    "Claude compacts automatically as context fills; manual compaction needs the terminal.",
  ),
  unsupported("/resume", "Resume a past session", "Pelmora chats resume their Claude session automatically."),
  unsupported("/plan", "Enter plan mode", "Use the Plan toggle in the composer (Claude) to run a turn in plan mode."),
  unsupported("/goal", "Set a goal Claude keeps working toward"),
  unsupported("/fast", "Toggle fast mode", "Use the Fast toggle in the model menu (Claude · Opus only)."),
  unsupported("/memory", "Edit CLAUDE.md memory files", "Ask Claude to edit CLAUDE.md directly - it has file tools."),
  unsupported("/rewind", "Rewind to an earlier checkpoint", "Use Pelmora's Fork on any message for the same effect."),
  unsupported("/branch", "Branch the conversation", "Use Pelmora's Fork on any message instead."),
  unsupported("/export", "Export the conversation", "Use Copy on any message, or Pelmora's Library."),
  unsupported(
    "/login",
    "Sign in to Claude",
    "Pelmora reconnects automatically when needed - or use Settings → Connect Assistants.",
  ),
  unsupported("/logout", "Sign out of Claude", "Run `claude /logout` in a terminal."),
  unsupported("/status", "Version, model, account, connectivity"),
  unsupported("/doctor", "Health-check the Claude install", "Run `claude doctor` in a terminal."),
  unsupported("/config", "Claude settings"),
  unsupported("/permissions", "Manage tool permission rules"),
  unsupported("/mcp", "Manage MCP servers", "Connect MCP servers in Settings → Connect Assistants."),
  unsupported("/agents", "Manage subagents"),
  unsupported("/hooks", "View hook configuration"),
  unsupported("/skills", "List available skills"),
  unsupported("/plugin", "Manage plugins"),
  unsupported("/tasks", "Background sessions"),
  unsupported(
    "/add-dir",
    "Add a working directory",
    "Add extra working directories from the composer (＋ Dir) for this chat.",
  ),
  unsupported("/insights", "Analyze your Claude Code usage patterns"),
  unsupported("/release-notes", "View the Claude Code changelog"),
  unsupported("/schedule", "Scheduled cloud routines"),
  unsupported("/ultraplan", "Plan in browser, execute remotely"),
  unsupported("/feedback", "Report a Claude Code bug"),
  unsupported("/help", "Claude Code help", "This menu lists every command Pelmora supports for Claude."),
]

export const codexSlashCommands: readonly CliSlashCommand[] = [
  local("/context", "Show context usage for this chat"),
  local("/usage", "Show usage for this chat"),
  local("/clear", "Start a fresh Codex conversation (keeps this transcript)"),
  unsupported("/model", "Switch model", "Use the model dropdown under the message bar instead."),
  send("/review", "Review working-tree changes"),
  send("/init", "Generate AGENTS.md for this project"),
  unsupported(
    "/compact",
    "Summarize the conversation to save tokens",
    "Codex manages context automatically in headless runs.",
  ),
  unsupported("/status", "Session config and usage"),
  unsupported("/mcp", "Manage MCP servers", "Connect MCP servers in Settings → Connect Assistants."),
  unsupported(
    "/login",
    "Sign in to ChatGPT",
    "Run `codex login` in a terminal (ChatGPT sign-in = subscription billing).",
  ),
]

export const grokSlashCommands: readonly CliSlashCommand[] = [
  local("/context", "Show context usage for this chat"),
  local("/usage", "Show usage for this chat"),
  local("/clear", "Start a fresh Grok conversation (keeps this transcript)"),
  unsupported("/model", "Switch model", "Use the model dropdown under the message bar instead."),
  unsupported("/compact", "Compact the conversation"),
  send("/imagine", "Generate an image"),
  unsupported("/login", "Sign in to Grok", "Run `grok` once in a terminal to sign in (subscription billing)."),
]

function local(name: string, description: string): CliSlashCommand {
  return { name, description, handling: "local" }
}

function send(name: string, description: string): CliSlashCommand {
  return { name, description, handling: "send" }
}

function unsupported(name: string, description: string, note?: string): CliSlashCommand {
  return { name, description, handling: "unsupported", ...(note ? { note } : {}) }
}
