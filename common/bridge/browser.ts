import { request } from "./kinds.ts"

type Options = Readonly<Record<string, unknown>>
type Answer = { readonly ok: boolean; readonly error?: string; readonly [field: string]: unknown }

export const browser = {
  browser: {
    open: request<(id: string, options: Options) => Answer>(),
    act: request<(id: string, options: Options) => Answer>(),
    read: request<(id: string, options: Options) => Answer>(),
    close: request<(id: string) => Answer>(),
  },
}
