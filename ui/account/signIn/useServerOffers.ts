import { useEffect, useState } from "react"
import { isRecord, textOf } from "../../../common/json.ts"
import { getBridge } from "../../bridge.ts"

/** What the account's server tells about itself before anybody has signed in. */
interface ServerOffers {
  readonly singleSignOn: boolean
  /** Addresses of its pages, for the system's browser. "" for a page that it does not have. */
  readonly passwordReset: string
  readonly terms: string
  readonly privacy: string
}

const nothing: ServerOffers = { singleSignOn: false, passwordReset: "", terms: "", privacy: "" }

/** Asks once. Until there is an answer, and when there is none, nothing is offered. */
export function useServerOffers(): ServerOffers {
  const [offers, setOffers] = useState(nothing)
  useEffect(() => {
    let isOpen = true
    getBridge()
      ?.api?.("serverCapabilities")
      .then(
        (answer) => isOpen && answer.ok && setOffers(readOffers(answer.data)),
        () => {},
      )
    return () => {
      isOpen = false
    }
  }, [])
  return offers
}

function readOffers(answer: unknown): ServerOffers {
  if (!isRecord(answer)) return nothing
  const pages = isRecord(answer.pages) ? answer.pages : {}
  return {
    singleSignOn: answer.sso === true,
    passwordReset: textOf(pages.password_reset),
    terms: textOf(pages.terms),
    privacy: textOf(pages.privacy),
  }
}
