import { SaxesParser } from "saxes"
import { messageOf } from "../../common/failure.ts"
import { readZip, unpack } from "./zip.ts"

const MAX_PART_BYTES = 500_000_000

/**
 * Reads a new Office file as other programs will, and throws when one of them would call it damaged. Parts that the former
 * file has too were not written here.
 */
export function readBack(file: Uint8Array, former?: Uint8Array): void {
  const old = new Set(former && readZip(former).map(({ name, crc, size }) => `${name} ${crc} ${size}`))
  for (const entry of readZip(file)) {
    if (!/\.(?:xml|rels|psmdcp)$/i.test(entry.name) || old.has(`${entry.name} ${entry.crc} ${entry.size}`)) continue
    try {
      new SaxesParser({ xmlns: true }).write(unpack(entry, MAX_PART_BYTES).toString("utf8")).close()
    } catch (error) {
      throw new Error(
        `Nothing was changed: ${entry.name} would be damaged in the new file (${messageOf(error)}). Try the change in another way, or tell the user.`,
      )
    }
  }
}
