import type { AgentMachineSetup } from "../records/desktop.ts"
import { message, request, shapedRequest } from "./kinds.ts"

type Options = Readonly<Record<string, unknown>>
type Answer = { readonly ok?: boolean; readonly error?: string; readonly [field: string]: unknown }

export const desktop = {
  desktop: {
    screen: request<(options?: Options) => Answer>(),
    windows: request<(options?: Options) => Answer>(),
    screenshot: request<(options?: Options) => Answer>(),
    elements: request<(options?: Options) => Answer>(),
    resolve: request<(options?: Options) => Answer>(),
    act: request<(options?: Options) => Answer>(),
    /** No further step of this caller's running calls. */
    stop: message<[caller: string]>(),
    listen: request<(options?: Options) => Answer>(),
    // The agent's own desktop, under a second name.
    agent: {
      status: request<() => Answer>("autopilot.desktop.status"),
      start: request<() => Answer>("autopilot.desktop.open"),
      restart: request<() => Answer>("autopilot.desktop.restart"),
      stop: request<(options?: Options) => Answer>("autopilot.desktop.stop"),
    },
    vms: {
      list: request<() => Answer>(),
      create: request<(options?: Options) => Answer>(),
      stop: shapedRequest<(id: string) => Answer, [{ readonly id: string }]>((id) => [{ id }]),
      enable: request<() => Answer>(),
      setup: shapedRequest<
        (options?: { readonly refresh?: boolean }) => AgentMachineSetup,
        [{ readonly refresh?: boolean }]
      >((options) => [options ?? {}]),
      downloadBase: shapedRequest<(url: string) => Answer, [{ readonly url: string }]>((url) => [{ url }]),
      cancelDownload: request<() => Answer>(),
      importBase: shapedRequest<(path: string) => Answer, [{ readonly path: string }]>((path) => [{ path }]),
      pickBase: request<() => Answer>(),
    },
  },
}
