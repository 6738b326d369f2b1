/** What a running task tells the host: the call of a member of `ctx`, or its end. */
export type TaskMessage =
  | { readonly kind: "call"; readonly id: number; readonly member: string; readonly args: readonly unknown[] }
  | { readonly kind: "end"; readonly error?: string }

/** How the host talks to the page of a task. */
export interface TaskPage {
  start(run: (ctx: unknown, event: unknown) => Promise<unknown>, event: unknown): void
  /** Settles with the task's next message. */
  next(): Promise<TaskMessage>
  answer(id: number, ok: boolean, value: unknown): void
}
