import { request, subscription } from "./kinds.ts"

type Options = Readonly<Record<string, unknown>>
type Answer = { readonly ok?: boolean; readonly error?: string; readonly [field: string]: unknown }

/** A running task needs a yes or no. The same id again replaces the question. */
export interface AutopilotQuestion {
  readonly id: string
  readonly question: string
  readonly task?: string
  readonly detail?: string
}

export interface AutopilotNotice {
  readonly text: string
  readonly task?: string
}

export const autopilot = {
  autopilot: {
    snapshot: request<() => Answer>(),
    add: request<(source: string) => Answer>(),
    approve: request<(id: string, options?: unknown) => Answer>(),
    remove: request<(id: string) => Answer>(),
    update: request<(id: string, source: string) => Answer>(),
    runNow: request<(id: string) => Answer>(),
    pause: request<() => Answer>(),
    resume: request<() => Answer>(),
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
    onState: subscription<[state: Answer]>(),
    onConfirm: subscription<[question: AutopilotQuestion]>(),
    onNotify: subscription<[notice: AutopilotNotice]>(),
  },
}
