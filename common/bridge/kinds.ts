/**
 * The kinds of member that the bridge between page and host can have. A group file declares its members with the
 * functions below; their types say what the page calls, what the host answers and what a pushed message carries.
 */

type Args = readonly unknown[]

/** Answered once by the host. `HostArgs` differs from the page's arguments where `shape` turns them first. */
export interface RequestMember<PageArgs extends Args, Answer, HostArgs extends Args = PageArgs> {
  readonly kind: "request"
  readonly shape: ((...args: PageArgs) => HostArgs) | undefined
  /** The host operation, when it is not named like the member. */
  readonly operation: string | undefined
  readonly answers?: Answer
}

/** One way, answered by nobody. */
export interface MessageMember<PageArgs extends Args> {
  readonly kind: "message"
  readonly args?: PageArgs
}

/** Messages that the host pushes. The page's function answers how to unsubscribe. */
export interface SubscriptionMember<Values extends Args> {
  readonly kind: "subscription"
  readonly values?: Values
}

/** Events under an id of its own, until `done` or `error`. The page's function answers how to cancel. */
export interface StreamMember<PageArgs extends Args, Event> {
  readonly kind: "stream"
  readonly prefix: string
  /** Names the record that goes to the host beside the request id. */
  readonly shape: (...args: PageArgs) => Record<string, unknown>
  /** The page hears a cancelled one to its end too. */
  readonly isHeardOut: boolean
  readonly event?: Event
}

/** A constant of this page load. */
export interface ValueMember<Value> {
  readonly kind: "value"
  readonly value?: Value
}

/** Answered in the page itself, without the host. */
export interface LocalMember<Call extends (...args: never[]) => unknown> {
  readonly kind: "local"
  readonly call?: Call
}

export type Member =
  | RequestMember<never, unknown, Args>
  | MessageMember<never>
  | SubscriptionMember<never>
  | StreamMember<never, unknown>
  | ValueMember<unknown>
  | LocalMember<never>

type AnyCall = (...args: never[]) => unknown

export function request<Call extends AnyCall>(operation?: string): RequestMember<Parameters<Call>, ReturnType<Call>> {
  return { kind: "request", shape: undefined, operation }
}

/** A request whose arguments are put into another form for the host. */
export function shapedRequest<Call extends AnyCall, HostArgs extends Args>(
  shape: (...args: Parameters<Call>) => HostArgs,
): RequestMember<Parameters<Call>, ReturnType<Call>, HostArgs> {
  return { kind: "request", shape, operation: undefined }
}

export function message<PageArgs extends Args = []>(): MessageMember<PageArgs> {
  return { kind: "message" }
}

export function subscription<Values extends Args = []>(): SubscriptionMember<Values> {
  return { kind: "subscription" }
}

export function stream<PageArgs extends Args, Event>(
  prefix: string,
  shape: (...args: PageArgs) => Record<string, unknown>,
  isHeardOut = false,
): StreamMember<PageArgs, Event> {
  return { kind: "stream", prefix, shape, isHeardOut }
}

export function value<Value>(): ValueMember<Value> {
  return { kind: "value" }
}

export function local<Call extends AnyCall>(): LocalMember<Call> {
  return { kind: "local" }
}

// ---- what the page gets ----

export type Unsubscribe = () => void

/** A member as the page sees it. */
export type PageMember<M> =
  M extends RequestMember<infer A, infer R, infer _H>
    ? (...args: A) => Promise<Awaited<R>>
    : M extends MessageMember<infer A>
      ? (...args: A) => void
      : M extends SubscriptionMember<infer V>
        ? (callback: (...values: V) => void) => Unsubscribe
        : M extends StreamMember<infer A, infer E>
          ? (...args: [...A, onEvent: (event: E) => void]) => Unsubscribe
          : M extends ValueMember<infer V>
            ? V
            : M extends LocalMember<infer C>
              ? C
              : PageGroup<M>

/** Every member may be absent: its area is not part of this build, or not available on this computer. */
export type PageGroup<G> = { readonly [K in keyof G]?: PageMember<G[K]> }

// ---- what the host registers ----

/** All members of one kind by their path, such as "library.save". */
type MembersByPath<G, Kind extends string, Prefix extends string = ""> = {
  [K in keyof G & string]: G[K] extends { readonly kind: string }
    ? G[K]["kind"] extends Kind
      ? { readonly path: `${Prefix}${K}`; readonly member: G[K] }
      : never
    : MembersByPath<G[K], Kind, `${Prefix}${K}.`>
}[keyof G & string]

export type PathsOf<G, Kind extends string> =
  MembersByPath<G, Kind> extends infer Found
    ? Found extends { readonly path: infer P extends string }
      ? P
      : never
    : never
export type MemberAt<G, Kind extends string, Path extends string> =
  MembersByPath<G, Kind> extends infer Found
    ? Found extends { readonly path: Path; readonly member: infer M }
      ? M
      : never
    : never

export type HandlerOf<M> =
  M extends RequestMember<infer _A extends Args, infer Answer, infer HostArgs extends Args>
    ? (...args: [...HostArgs]) => Answer | Promise<Answer>
    : never
export type MessageArgsOf<M> = M extends MessageMember<infer A extends Args> ? [...A] : never
export type PushedValuesOf<M> = M extends SubscriptionMember<infer V extends Args> ? [...V] : never
export type StreamEventOf<M> = M extends StreamMember<infer _A extends Args, infer Event> ? Event : never
