import { account } from "./bridge/account.ts"
import { appState } from "./bridge/appState.ts"
import { autopilot } from "./bridge/autopilot.ts"
import { browser } from "./bridge/browser.ts"
import { chatContext } from "./bridge/chatContext.ts"
import { claude } from "./bridge/claude.ts"
import { commandLine } from "./bridge/commandLine.ts"
import { connectors } from "./bridge/connectors.ts"
import { deck } from "./bridge/deck.ts"
import { desktop } from "./bridge/desktop.ts"
import { diagnostics } from "./bridge/diagnostics.ts"
import { docHost } from "./bridge/docHost.ts"
import { envKeys } from "./bridge/envKeys.ts"
import { exchangedTexts } from "./bridge/exchangedTexts.ts"
import { files } from "./bridge/files.ts"
import { git } from "./bridge/git.ts"
import { identity } from "./bridge/identity.ts"
import type {
  HandlerOf,
  MemberAt,
  MessageArgsOf,
  PageGroup,
  PathsOf,
  PushedValuesOf,
  StreamEventOf,
} from "./bridge/kinds.ts"
import { layout } from "./bridge/layout.ts"
import { library } from "./bridge/library.ts"
import { mcp } from "./bridge/mcp.ts"
import { memory } from "./bridge/memory.ts"
import { modelCatalogs } from "./bridge/modelCatalogs.ts"
import { modelStream } from "./bridge/modelStream.ts"
import { playbooks } from "./bridge/playbooks.ts"
import { routines } from "./bridge/routines.ts"
import { secrets } from "./bridge/secrets.ts"
import { templates } from "./bridge/templates.ts"
import { terminal } from "./bridge/terminal.ts"
import { tools } from "./bridge/tools.ts"
import { updater } from "./bridge/updater.ts"
import { video } from "./bridge/video.ts"
import { window } from "./bridge/window.ts"
import { workflows } from "./bridge/workflows.ts"

/** Everything that the page can ask of the host, and nothing else. */
export const bridgeMembers = {
  ...identity,
  ...window,
  ...account,
  ...layout,
  ...appState,
  ...chatContext,
  ...exchangedTexts,
  ...files,
  ...tools,
  ...terminal,
  ...playbooks,
  ...library,
  ...video,
  ...modelCatalogs,
  ...diagnostics,
  ...docHost,
  ...browser,
  ...desktop,
  ...secrets,
  ...envKeys,
  ...autopilot,
  ...templates,
  ...workflows,
  ...routines,
  ...memory,
  ...modelStream,
  ...commandLine,
  ...claude,
  ...mcp,
  ...git,
  ...deck,
  ...connectors,
  ...updater,
}

type Members = typeof bridgeMembers

/** The object that the page finds as `window.pmr`. A member whose area answers nothing is absent. */
export type HostBridge = PageGroup<Members>

export type RequestName = PathsOf<Members, "request">
export type MessageName = PathsOf<Members, "message">
export type SubscriptionName = PathsOf<Members, "subscription">
export type StreamName = PathsOf<Members, "stream">
export type FactName = PathsOf<Members, "value">

/** The function by which the host answers a request. */
export type RequestHandler<Name extends RequestName> = HandlerOf<MemberAt<Members, "request", Name>>
export type MessageArgs<Name extends MessageName> = MessageArgsOf<MemberAt<Members, "message", Name>>
export type PushedValues<Name extends SubscriptionName> = PushedValuesOf<MemberAt<Members, "subscription", Name>>
export type StreamEvent<Name extends StreamName> = StreamEventOf<MemberAt<Members, "stream", Name>>
