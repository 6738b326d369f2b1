import { createContext, useContext } from "react"

/**
 * Where the answer that is drawn was made: on another computer, where nobody here knows if its turn still runs, or in
 * another window on this workspace, where it does.
 */
export const MadeAt = createContext<"here" | "elsewhere" | "otherWindow">("here")

const reasons = {
  here: "This request is no longer active.",
  elsewhere: "Not decided yet.",
  otherWindow: "Waiting for your answer in another window.",
}

/** In place of the buttons of a request that cannot be answered here. */
export function UnansweredRequest() {
  return <p className="gone">{reasons[useContext(MadeAt)]}</p>
}
