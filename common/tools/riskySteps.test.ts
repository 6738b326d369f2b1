import { expect, test } from "vitest"
import { isRiskyControl } from "./riskySteps.ts"

test.each([
  ["Send", true],
  ["btnSend", true],
  ["#submit-order", true],
  ["place_order", true],
  ["Ctrl+Enter", true],
  ["Enter", false],
  ["Sender name", false],
  ["Search the archive", false],
  ["Archive the page", true],
  ["Move to the archive", true],
  ["Next page", false],
  // How shops take an order, and what stands beside it
  ["Book now", true],
  ["Zahlungspflichtig bestellen", true],
  ["Réserver", true],
  ["Confirmer et payer", true],
  ["Comprar ahora", true],
  ["Finalizar pedido", true],
  ["Ordina ora", true],
  ["Nu betalen", true],
  ["Zamów i zapłać", true],
  ["Bookmarks", false],
  ["My orders", false],
  ["Add to cart", false],
  ["In den Warenkorb", false],
  ["Meine Bestellungen", false],
  ["Reservations", false],
  ["Ordina per prezzo", false],
])("the control %s is risky: %s", (control, risky) => expect(isRiskyControl(control)).toBe(risky))
