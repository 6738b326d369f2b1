import { toWebAddress } from "../address.ts"

/**
 * Frames cannot load the private schemes, and players cannot ask them for parts of a file. So the addresses of both are
 * translated as they are set.
 */
export function translatePrivateSources(): void {
  for (const { prototype } of [HTMLIFrameElement, HTMLMediaElement, HTMLSourceElement]) {
    const source = Object.getOwnPropertyDescriptor(prototype, "src") as PropertyDescriptor & ThisType<Element>
    Object.defineProperty(prototype, "src", {
      ...source,
      set(address: string) {
        source.set?.call(this, toWebAddress(String(address)))
      },
    })
    prototype.setAttribute = function (name, value) {
      const isSource = name.toLowerCase() === "src"
      Element.prototype.setAttribute.call(this, name, isSource ? toWebAddress(String(value)) : value)
    }
  }
}
