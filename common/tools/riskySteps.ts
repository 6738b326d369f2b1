import { asText, type JsonRecord } from "../json.ts"

/** Words of a control that sends something away or takes something away. */
export const DANGEROUS =
  /\b(?:send|submit|post|publish|pay|purchase|buy|order|transfer|delete|remove|discard|erase|archive|reply|forward|share|invite|deploy|confirm|checkout|place order)\b/i

/**
 * With which shops take an order, a booking or a payment. Words that also stand in links, lists or categories count alone
 * or in pairs.
 */
const ORDERING = [
  "book now|^reserve$|reserve (?:now|my|your)|complete (?:my |your )?(?:booking|reservation)",
  "bestellen|bezahlen|^(?:buchen|kaufen|reservieren)$|(?:jetzt|sofort|kostenpflichtig|verbindlich|zahlungspflichtig) (?:buchen|kaufen|reservieren|zahlen)",
  "(?:bestellung|buchung|kauf|reservierung|zahlung) (?:abschicken|absenden|abschließen|aufgeben|bestätigen)",
  "commander|payer|^(?:acheter|réserver)$|(?:acheter|réserver) maintenant",
  "(?:passer|valider|finaliser|confirmer) (?:la |ma |votre |le |mon |l['’])?(?:commande|réservation|paiement|achat)",
  "pagar|encomendar|^(?:comprar|reservar)$|(?:comprar|reservar) (?:ahora|agora|ya|já)",
  "(?:realizar|hacer|tramitar|finalizar|completar|confirmar|fazer|concluir) (?:el |la |o |a )?(?:encomenda|pedido|compra|reserva|pago|pagamento)",
  "acquista|^(?:paga|prenota)$|e paga|(?:compra|ordina|paga|prenota) (?:ora|adesso|subito)",
  "(?:invia|completa|concludi|effettua|conferma) (?:l['’]|il |la )?(?:ordine|acquisto|pagamento|prenotazione)",
  "betalen|^(?:kopen|reserveren)$|(?:bestel|betaal|boek|koop|reserveer) nu|nu kopen|en betaal|plaats bestelling",
  "(?:bestelling|betaling|boeking|reservering) (?:afronden|bevestigen|plaatsen)",
  "kupuję|kup teraz|zamów|zamawiam|zapłać|płacę|(?:za)?rezerwuj|złóż zamówienie",
  "potwierdź (?:płatność|rezerwację|zakup|zamówienie)",
]

const riskyActionPatterns: readonly RegExp[] = [
  DANGEROUS,
  new RegExp(`(?<![\\p{L}\\d])(?:${ORDERING.join("|")})(?![\\p{L}\\d])`, "iu"),
  // The key that sends in most programs.
  /^(?:ctrl|control|cmd|command|meta)\+(?:enter|return)$/i,
]

/** "Search the archive" only looks. Selectors have other signs than words. */
const SEARCHES = /^[^\p{L}#.[]*search (?!.*\band\b)[\p{L} .…]+$/iu

/** Judges the name, label, selector or key of a control; "btnSend" and "#submit-order" are read as words. */
export function isRiskyControl(control: string): boolean {
  const name = control.normalize("NFC")
  const words = name.replace(/([a-z\d])([A-Z])/g, "$1 $2").replace(/[_-]+/g, " ")
  // Without a price, an arrow, or what a selector has around it.
  const alone = words.replace(/[^\p{L}]+|\b(?:btn|button|chf|eur|gbp|usd)\b/giu, " ").trim()
  return (
    !SEARCHES.test(name) && riskyActionPatterns.some((pattern) => [name, words, alone].some((one) => pattern.test(one)))
  )
}

/**
 * What a step can do with a control that sends or deletes: nothing, press it with the mouse or otherwise, type into it,
 * which sends only together with Enter, or drop something on it.
 */
type Effect = "nothing" | "click" | "press" | "type" | "drop"

/** All steps in programs of the desktop. Whoever adds one says here what it can do. */
export const DESKTOP_STEPS = {
  click: "click",
  double_click: "click",
  triple_click: "click",
  right_click: "nothing",
  middle_click: "click",
  hover: "nothing",
  drag: "drop",
  mouse_down: "click",
  mouse_up: "click",
  type: "type",
  paste: "type",
  copy: "nothing",
  press: "press",
  hold_key: "press",
  scroll: "nothing",
  invoke: "press",
  set_value: "type",
  toggle: "press",
  select: "press",
  expand: "press",
  focus: "nothing",
  open: "nothing",
  wait: "nothing",
} as const satisfies Readonly<Record<string, Effect>>

/** The same on web pages, where `fill` and `key` are other names for `type` and `press`. */
export const BROWSER_STEPS = {
  click: "click",
  double_click: "click",
  right_click: "nothing",
  hover: "nothing",
  drag: "drop",
  type: "type",
  fill: "type",
  keys: "type",
  select: "nothing",
  press: "press",
  key: "press",
  scroll: "nothing",
  wait: "nothing",
  back: "nothing",
  forward: "nothing",
} as const satisfies Readonly<Record<string, Effect>>

/** What the controls are that a step names by their marks. */
export interface MarkedControls {
  readonly label?: string
  /** A press on it only puts the caret there. */
  readonly isTextField?: boolean
  /** Of the control on which something is dropped. */
  readonly dropLabel?: string
}

/** Whether a step on a web page may send or delete something. */
export function isRiskyBrowserStep(step: JsonRecord, marked: MarkedControls = {}): boolean {
  return isRisky(BROWSER_STEPS, step, [step.text, step.match, step.selector, step.key], marked)
}

/** The same for a step in a program of the desktop. */
export function isRiskyDesktopStep(step: JsonRecord, marked: MarkedControls = {}): boolean {
  return isRisky(DESKTOP_STEPS, step, [step.name, step.name_contains, step.automation_id, step.key], marked)
}

function isRisky(
  effects: Readonly<Record<string, Effect>>,
  step: JsonRecord,
  names: readonly unknown[],
  { label, isTextField, dropLabel }: MarkedControls,
): boolean {
  const type = stepType(step)
  switch (Object.hasOwn(effects, type) ? effects[type]! : "press") {
    case "nothing":
      return false
    case "click":
      return namesRisk(...names, isTextField ? "" : label)
    case "press":
      return namesRisk(...names, label)
    case "type": {
      const sends = step.submit || step.enter || (type === "keys" && /[\r\n]/.test(asText(step.text ?? step.value)))
      return Boolean(sends) && namesRisk(...names, label)
    }
    case "drop":
      return namesRisk(step.to_name, step.to_text, step.to_selector, dropLabel)
  }
}

/** The one reading of a step's name, so that no other spelling gets a step past the user. */
export const stepType = (step: JsonRecord): string =>
  asText(step.type || step.action)
    .toLowerCase()
    .replaceAll("-", "_")

const namesRisk = (...controls: readonly unknown[]): boolean => controls.map(asText).some(isRiskyControl)
