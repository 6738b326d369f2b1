import type {
  FactName,
  MessageArgs,
  MessageName,
  PushedValues,
  RequestHandler,
  RequestName,
  StreamEvent,
  StreamName,
  SubscriptionName,
} from "../common/bridge.ts"
import type { Launch } from "./launch.ts"
import type { PageRef, Shell } from "./shell/shell.ts"

/** One running stream, as the area that answers it sees it. */
export interface StreamRun<Name extends StreamName> {
  readonly requestId: string
  /** Aborted by the page's cancel, and when the page has gone. */
  readonly signal: AbortSignal
  /** Nothing is sent after the first event of type `done` or `error`. */
  send(event: StreamEvent<Name>): void
}

/**
 * What `register(host)` of every area gets. All registration happens while the host loads; nothing may be read from
 * the user-data folder or decrypted before `onReady`.
 */
export interface Host {
  readonly shell: Shell
  readonly launch: Launch
  /** The path of a file or folder in the user-data folder, which is fixed once the host has loaded. */
  dataFile(name: string): string

  /** Answers a request of the page. A throw rejects the page's promise with its own message. */
  handle<Name extends RequestName>(name: Name, answer: RequestHandler<Name>): void
  /** The same for operations that push to the page that asked. */
  handleFrom<Name extends RequestName>(
    name: Name,
    answer: (from: PageRef, ...args: Parameters<RequestHandler<Name>>) => ReturnType<RequestHandler<Name>>,
  ): void
  /** Takes one-way messages of the page. A throw is swallowed. */
  listen<Name extends MessageName>(name: Name, take: (...args: MessageArgs<Name>) => void): void
  /**
   * Answers a stream. `payload` is the record that the member's `shape` makes. When `run` settles without an ending
   * event, an `error` event with its failure is sent.
   */
  stream<Name extends StreamName>(
    name: Name,
    run: (payload: Readonly<Record<string, unknown>>, stream: StreamRun<Name>) => Promise<void>,
  ): void
  /** A constant of each page load. */
  fact(name: FactName, read: () => unknown): void
  /** To the main window's page; dropped without one. */
  push<Name extends SubscriptionName>(name: Name, ...values: PushedValues<Name>): void

  /** In order of registration; none waits for the one before. */
  onReady(start: () => unknown): void
  /** The same once the window shows its first picture, which must not wait for what it does not show. */
  onDrawn(start: () => unknown): void
  /** Begun in order of registration when the application quits, which waits a few seconds; a failure is ignored. */
  onQuit(stop: () => unknown): void
}
