/** What a document under check has noted about itself, as the global `__pmrCheck`. */
export interface CheckRecord {
  readonly errors: readonly string[]
  readonly rejections: readonly string[]
  readonly console: readonly string[]
  readonly csp: readonly string[]
  readonly calls: readonly { readonly op: string; readonly args: readonly unknown[] }[]
}

export interface PageState {
  readonly rendered: boolean
  /** The text of a page that shows nothing but that it is loading. */
  readonly stuckLoading: string
  /** How many controls can be clicked. */
  readonly interactive: number
  /** The page has a form, which is sent with a control. */
  readonly expectedInteractive: boolean
}

/** The questions that a check run asks of the page through `__pmrCheck`. */
export interface CheckQuestions {
  state(): PageState
  /** Clicks the control of that number and answers its label; null when there is none to click. */
  clickProbe(index: number): string | null
}

/** The browser only says that it goes on with a measurement in the next frame. */
export const isHarmless = (message: string): boolean => message.includes("ResizeObserver loop")
