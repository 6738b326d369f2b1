import { createContext, useContext } from "react"

/** Whether the answer that is drawn was made on another computer: nobody here knows if its turn still runs. */
export const MadeElsewhere = createContext(false)

/** In place of the buttons of a request that cannot be answered here. */
export function UnansweredRequest() {
  const text = useContext(MadeElsewhere) ? "Not decided yet." : "This request is no longer active."
  return <p className="gone">{text}</p>
}
