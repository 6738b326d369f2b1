import { overlay, view } from "../kit/lazyView.ts"

/**
 * Everything that the root places and other areas build. An area enters its component here in one line:
 *
 *     LibraryView: view(() => import("../library/LibraryView.tsx").then((area) => area.LibraryView)),
 */
export const views = {
  // The tabs. Each draws its own `main.sheet`.
  ForkTreeView: view(() => import("../navigation/forktree/ForkTreeView.tsx").then((area) => area.ForkTreeView)),
  LibraryView: view(() => import("../library/LibraryView.tsx").then((area) => area.LibraryView)),
  MemoryView: view(() => import("../memory/MemoryView.tsx").then((area) => area.MemoryView)),
  SettingsView: view(() => import("../settings/SettingsView.tsx").then((area) => area.SettingsView)),
  WorkflowsScreen: view(() => import("../automation/WorkflowsScreen.tsx").then((area) => area.WorkflowsScreen)),

  // The other layouts. They fill the window under the title bar; the phone has none.
  CompanionChatView: view(() => import("./tiles/CompanionChatView.tsx").then((area) => area.CompanionChatView)),
  MobileShell: view(() => import("../mobile/MobileShell.tsx").then((area) => area.MobileShell)),
  SignInScreen: view(() => import("../settings/account/signIn/SignInScreen.tsx").then((area) => area.SignInScreen)),
  WelcomeScreen: view(() => import("../navigation/intro/WelcomeScreen.tsx").then((area) => area.WelcomeScreen)),

  // What lies beside and over the tabs. Each reads the store itself and draws nothing while it is closed.
  AssistantDock: view(() => import("../navigation/dock/AssistantDock.tsx").then((area) => area.AssistantDock)),
  CommandPalette: view(() => import("../navigation/palette/CommandPalette.tsx").then((area) => area.CommandPalette)),
  CoEditor: overlay(() => import("../collab/editor/CoEditor.tsx").then((area) => area.CoEditor)),
  CoEditSandbox: overlay(() => import("../collab/editor/CoEditSandbox.tsx").then((area) => area.CoEditSandbox)),
  ConnectAssistantPrompt: view(() =>
    import("../navigation/firstRun/ConnectAssistantPrompt.tsx").then((area) => area.ConnectAssistantPrompt),
  ),
  GuidedTourOverlay: view(() =>
    import("../navigation/intro/GuidedTourOverlay.tsx").then((area) => area.GuidedTourOverlay),
  ),
  NewPlaybookDialog: view(() =>
    import("../navigation/playbooks/NewPlaybookDialog.tsx").then((area) => area.NewPlaybookDialog),
  ),
  ShareChatDialog: overlay(() => import("../collab/sharing/ShareChatDialog.tsx").then((area) => area.ShareChatDialog)),
  ShareDocDialog: overlay(() => import("../collab/sharing/ShareDocDialog.tsx").then((area) => area.ShareDocDialog)),
  ShortcutsDialog: view(() => import("../navigation/palette/ShortcutsDialog.tsx").then((area) => area.ShortcutsDialog)),
  TeamWelcomeOverlay: view(() =>
    import("../navigation/firstRun/TeamWelcomeOverlay.tsx").then((area) => area.TeamWelcomeOverlay),
  ),
  WelcomeOverlay: view(() => import("../navigation/firstRun/WelcomeOverlay.tsx").then((area) => area.WelcomeOverlay)),
}
