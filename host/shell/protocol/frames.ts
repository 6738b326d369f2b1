import type { Connection, Session } from "./connection.ts"

const CHILDREN = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  // Workers stand still at their start even when they are left out here, so they have to be told to go on.
  filter: [{ type: "iframe" }, { type: "worker" }],
}

/** Calls `prepare` for every frame below a page that has a process of its own, before the frame runs anything. */
export function prepareFrames(connection: Connection, parent: Session, prepare: (frame: Session) => void): void {
  parent.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const child = connection.session(sessionId)
    if (targetInfo.type === "iframe") {
      prepare(child)
      prepareFrames(connection, child, prepare)
    }
    child.tell("Runtime.runIfWaitingForDebugger")
  })
  parent.tell("Target.setAutoAttach", CHILDREN)
}
