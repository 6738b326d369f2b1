import { message, request } from "./kinds.ts"

type Options = Readonly<Record<string, unknown>>
type Answer = { readonly ok: boolean; readonly error?: string; readonly [field: string]: unknown }

export const browser = {
  browser: {
    open: request<(id: string, options: Options) => Answer>(),
    act: request<(id: string, options: Options) => Answer>(),
    /** What the page calls the controls that steps mean. */
    resolve: request<(id: string, options: Options) => Answer>(),
    /** No further step of this caller's running calls. */
    stop: message<[id: string]>(),
    read: request<(id: string, options: Options) => Answer>(),
    close: request<(id: string) => Answer>(),
  },
}
