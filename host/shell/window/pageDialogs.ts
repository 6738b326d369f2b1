import type { Session } from "../protocol/connection.ts"

interface PageDialog {
  readonly type: "alert" | "confirm" | "prompt" | "beforeunload"
  readonly message: string
}

export type PageDialogAnswer = (dialog: PageDialog) => boolean | string

/** Nobody sits in front of a headless page, which would stand still at its first question. */
export function answerPageDialogs(session: Session, answer: PageDialogAnswer = () => true): void {
  session.on("Page.javascriptDialogOpening", ({ type, message }) => {
    const given = answer({ type, message })
    session.tell("Page.handleJavaScriptDialog", {
      accept: given !== false,
      promptText: typeof given === "string" ? given : undefined,
    })
  })
}
