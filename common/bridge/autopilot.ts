import type { HostResult } from "../records/account.ts"
import type { AddedTask, ArmedTask, AutopilotQuestion, AutopilotSnapshot } from "../records/autopilot.ts"
import { request, subscription } from "./kinds.ts"

type Options = Readonly<Record<string, unknown>>
type Answer = { readonly ok?: boolean; readonly error?: string; readonly [field: string]: unknown }

export interface AutopilotNotice {
  readonly text: string
  readonly task?: string
}

/** `errors` says everything that is wrong with the task. */
type TakenTask = HostResult<AddedTask> | { readonly ok: false; readonly errors: readonly string[] }

export const autopilot = {
  autopilot: {
    snapshot: request<() => AutopilotSnapshot>(),
    add: request<(source: string) => TakenTask>(),
    approve: request<(id: string, options?: { readonly trusted?: boolean }) => HostResult<ArmedTask>>(),
    remove: request<(id: string) => HostResult>(),
    /** The task needs a new approval afterwards. */
    update: request<(id: string, source: string) => TakenTask>(),
    runNow: request<(id: string) => HostResult>(),
    pause: request<() => HostResult>(),
    resume: request<() => HostResult>(),
    source: request<(id: string) => string | null>(),
    answer: request<(id: string, yes: boolean) => void>(),
    audit: request<(count?: number) => readonly unknown[]>(),
    desktop: {
      status: request<() => Answer>(),
      enable: request<() => Answer>(),
      disable: request<() => Answer>(),
      open: request<() => Answer>(),
      hide: request<() => Answer>(),
      stop: request<(options?: Options) => Answer>(),
      restart: request<() => Answer>(),
      signInOptions: request<() => Answer>(),
      onChange: subscription<[status: Answer]>(),
    },
    onState: subscription<[state: AutopilotSnapshot]>(),
    onConfirm: subscription<[question: AutopilotQuestion]>(),
    onNotify: subscription<[notice: AutopilotNotice]>(),
  },
}
