export interface DesktopControl {
  /** Its mark. */
  readonly n: number
  readonly type: string
  readonly name: string
  /** What its program calls it, or "". */
  readonly id: string
  readonly value?: string
  readonly checked?: boolean
  readonly enabled: boolean
  /** Its centre on the screen. */
  readonly x: number
  readonly y: number
  /** What works without mouse and keyboard. */
  readonly patterns: readonly string[]
}

export interface DesktopCapture {
  readonly screenshot: string
  readonly area: readonly [x: number, y: number, w: number, h: number]
  readonly width: number
  readonly height: number
  /** Pixels of the picture for one of the screen. */
  readonly scale: number
  readonly foreground?: { readonly title: string; readonly process: string }
  readonly markedWindow?: { readonly title: string }
  readonly marks?: readonly DesktopControl[]
  /** "off": a browser keeps its page from automation. "n/a": it is no browser. */
  readonly webTree?: string
}

export interface DesktopStepResult {
  readonly ok: boolean
  readonly error?: string
  /** By the user's own input. */
  readonly halted?: boolean
  /** By the mouse or Esc, which is how the user stops the steps. */
  readonly refused?: boolean
  readonly skipped?: boolean
  readonly [field: string]: unknown
}

export interface DesktopActResult extends Partial<DesktopCapture> {
  readonly results: readonly DesktopStepResult[]
  readonly on?: "agent"
  readonly foregroundUsed: boolean
  /** By the user's Stop, after which no further step has begun. */
  readonly stopped?: true
  readonly screenshot_error?: string
}

export interface AgentMachine {
  readonly id: string
  readonly name: string
  readonly state: "starting" | "settling" | "ready" | "error"
  readonly waitingFor?: readonly string[]
  readonly error?: string
}

export interface AgentMachineStatus {
  readonly supported: boolean
  readonly installed: boolean
  readonly baseReady: boolean
  /** Why there can be no machine, in one sentence. */
  readonly reason?: string
  /** How many can run at once, with those that do. */
  readonly capacity: number
  readonly freeGB: number
  readonly vms: readonly AgentMachine[]
}

/** Whether the agent can have computers of its own, and what is missing. */
export interface AgentMachineSetup {
  readonly supported?: boolean
  readonly ready: boolean
  /** Why it is not, in one sentence. */
  readonly reason?: string
  /** How many more machines can run now. */
  readonly capacity?: number
  readonly running?: number
  /** What is to be done next. */
  readonly next?: "hyperv" | "image" | "signout" | "unsupported"
  readonly steps?: readonly {
    readonly id: string
    readonly title: string
    readonly note?: string
    readonly done: boolean
  }[]
  readonly download?: {
    readonly active: boolean
    readonly percent?: number
    readonly receivedBytes: number
    readonly totalBytes: number
    readonly bytesPerSec: number
    readonly error?: string
  }
}
