import { toWebAddress } from "../address.ts"

/** Frames cannot load the private schemes, so their addresses are translated as they are set. */
export function translateFrameAddresses(): void {
  const frame = HTMLIFrameElement.prototype
  const source = Object.getOwnPropertyDescriptor(frame, "src") as PropertyDescriptor & ThisType<HTMLIFrameElement>
  Object.defineProperty(frame, "src", {
    ...source,
    set(address: string) {
      source.set?.call(this, toWebAddress(String(address)))
    },
  })
  frame.setAttribute = function (name, value) {
    Element.prototype.setAttribute.call(this, name, name.toLowerCase() === "src" ? toWebAddress(String(value)) : value)
  }
}
