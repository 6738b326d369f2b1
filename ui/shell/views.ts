import { Brain, LibraryBig } from "lucide-react"
import { type ComponentType, lazy } from "react"
import { emptyView, nothing } from "./standIns.tsx"

/** A component that loads when it is first shown. */
export function view<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  return lazy(async () => ({ default: await load() }))
}

const SignInScreen = view(() => import("../account/signIn/SignInScreen.tsx").then((area) => area.SignInScreen))

/**
 * Everything that the root places and other areas build. An area enters its component here in one line:
 *
 *     LibraryView: view(() => import("../library/LibraryView.tsx").then((area) => area.LibraryView)),
 */
export const views = {
  // The tabs. Each draws its own `main.sheet`.
  ForkTreeView: view(() => import("../navigation/forktree/ForkTreeView.tsx").then((area) => area.ForkTreeView)),
  LibraryView: emptyView("Library", LibraryBig),
  MemoryView: emptyView("Memory", Brain),
  SettingsView: view(() => import("../settings/SettingsView.tsx").then((area) => area.SettingsView)),
  WorkflowsScreen: view(() => import("../automation/WorkflowsScreen.tsx").then((area) => area.WorkflowsScreen)),
  WorkspaceTiles: view(() => import("../terminals/WorkspaceTiles.tsx").then((area) => area.WorkspaceTiles)),

  // The other layouts. They fill the window under the title bar; the phone has none.
  CompanionChatView: view(() => import("../terminals/CompanionChatView.tsx").then((area) => area.CompanionChatView)),
  MobileShell: view(() => import("../mobile/MobileShell.tsx").then((area) => area.MobileShell)),
  SignInScreen,
  /** A build without the welcome begins with the sign-in. */
  WelcomeScreen: SignInScreen,

  // What lies beside and over the tabs. Each reads the store itself and draws nothing while it is closed.
  AssistantDock: view(() => import("../navigation/dock/AssistantDock.tsx").then((area) => area.AssistantDock)),
  CommandPalette: view(() => import("../navigation/palette/CommandPalette.tsx").then((area) => area.CommandPalette)),
  ConnectAssistantPrompt: nothing,
  GuidedTourOverlay: nothing,
  NewPlaybookDialog: nothing,
  /** Chats show no way to share them while there is none. */
  ShareChatDialog: undefined as ComponentType<{ chatId: string; onClose: () => void }> | undefined,
  ShortcutsDialog: view(() => import("../navigation/palette/ShortcutsDialog.tsx").then((area) => area.ShortcutsDialog)),
  TeamWelcomeOverlay: nothing,
  WelcomeOverlay: nothing,
}
