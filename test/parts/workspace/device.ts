/// <reference lib="dom" />
import { afterAll, vi } from "vitest"
import { buildBridge } from "../../../common/bridge/buildBridge.ts"
import { register as registerApi } from "../../../host/api/index.ts"
import { register as registerFiles } from "../../../host/files/index.ts"
import type { RunningServer } from "../../../server/startServer.ts"
import type { AppStore } from "../../../ui/state/store.ts"
import type { FakeHost } from "../../fakeHost.ts"

export interface Device {
  readonly host: FakeHost
  /** The workspace as the page has it now. */
  readonly state: () => AppStore
  /** Sends what the page has not saved yet, as it does while it unloads. */
  readonly save: () => void
}

// A window takes its clocks with it when it closes. These pages would go on after the last test, without one.
const clocks: ReturnType<typeof setInterval>[] = []
const startClock = globalThis.setInterval
vi.stubGlobal("setInterval", (...clock: Parameters<typeof startClock>) => clocks[clocks.push(startClock(...clock)) - 1])
afterAll(() => clocks.forEach(clearInterval))

/**
 * A page with the real store, on a host with real files, at the real account server. Every call loads the page anew;
 * with the host of an earlier call it is the same computer after a restart.
 */
export async function openPage(server: RunningServer, host: FakeHost): Promise<Device> {
  const device = await loadPage(server, host)
  await device.state().initBackend()
  return device
}

/** The same before its start. */
export async function loadPage(server: RunningServer, host: FakeHost): Promise<Device> {
  process.env.PMR_API_BASE = server.base
  registerFiles(host.host)
  registerApi(host.host)
  delete process.env.PMR_API_BASE
  const members = [
    "layout.get",
    "layout.set",
    "appState.get",
    "appState.more",
    "appState.patch",
    "chatContext.drop",
    "api",
    "isSignedIn",
  ]
  const bridge = buildBridge(
    {
      request: (name, ...args) => host.request(name, ...structuredClone(args)),
      send: host.send,
      listen: () => () => {},
      fact: () => true,
      pathForFile: () => null,
    },
    [...members, "isDesktop"],
  )
  vi.resetModules()
  vi.doMock("../../../ui/bridge.ts", () => ({ getBridge: () => bridge, hasAppBridge: () => true }))
  const { useAppStore } = await import("../../../ui/state/store.ts")
  const { flushStateSave } = await import("../../../ui/state/saving/schedule.ts")
  return { host, state: useAppStore.getState, save: flushStateSave }
}

/** Holds back the host's next answer to this request. `isHeld` settles when the host has done its part. */
export function holdAnswer(host: FakeHost, name: string, firstArgument?: unknown) {
  const { request } = host
  let release = () => {}
  const isHeld = new Promise<void>((held) => {
    host.request = async (asked, ...args) => {
      if (asked !== name || (firstArgument !== undefined && args[0] !== firstArgument)) return request(asked, ...args)
      host.request = request
      const answer = await request(asked, ...args)
      await new Promise<void>((resolve) => {
        release = resolve
        held()
      })
      return answer
    }
  })
  return { isHeld, release: () => release() }
}
