import { appendFileSync, readdirSync, readFileSync } from "node:fs"
import path from "node:path"

/**
 * Since version 156 a flag gives an installed web app the whole window, title bar included. Before that the user had to
 * press a button in the title bar, once for each app. Here that button's setting is entered into the app's record.
 *
 * The browser keeps the records of its web apps in a LevelDB folder. A new version of a record is simply added to the
 * end of the log there, so this must only run while the browser does not. Whatever is not as expected is left alone;
 * the window then has a title bar of its own above the page.
 */
export const FIRST_VERSION_WITH_FLAG = 156

const APP_RECORD = "web_apps-dt-"
const APP_RECORD_METADATA = "web_apps-dt-DATABASE_METADATA"
/** Field 34 of the record, a number, set to 1. A field that comes twice counts with its last value. */
const OVERLAY_IS_ON = Buffer.of(0x90, 0x02, 0x01)

export function letPageDrawTitleBar(profileFolder: string): void {
  try {
    const folder = path.join(profileFolder, "Default", "Sync Data", "LevelDB")
    const name = readdirSync(folder)
      .filter((file) => file.endsWith(".log"))
      .sort()
      .at(-1)
    if (!name) return
    const log = readFileSync(path.join(folder, name))
    const batches = readBatches(log)
    const apps = new Map(
      batches.flatMap(readPuts).filter(([key]) => key.startsWith(APP_RECORD) && key !== APP_RECORD_METADATA),
    )
    const last = batches.at(-1)
    if (!last || apps.size !== 1) return
    const [[key, value]] = [...apps] as [[string, Buffer]]
    const sequence = last.readBigUInt64LE(0) + BigInt(last.readUInt32LE(8))
    const record = writeBatch(sequence, key, Buffer.concat([value, OVERLAY_IS_ON]))
    if (record.length < BLOCK - (log.length % BLOCK)) appendFileSync(path.join(folder, name), record)
  } catch {
    // A title bar too many is no reason to have no window.
  }
}

// The log: blocks of 32 KiB with records of checksum (4 bytes), length (2), kind (1) and content. Kind 1 is a whole
// batch, kinds 2, 3 and 4 are the beginning, middle and end of one that runs over several blocks.
const BLOCK = 2 ** 15
const HEADER = 7

function readBatches(log: Buffer): Buffer[] {
  const batches: Buffer[] = []
  let parts: Buffer[] = []
  for (let at = 0; at + HEADER <= log.length; ) {
    const left = BLOCK - (at % BLOCK)
    if (left < HEADER) {
      at += left
      continue
    }
    const length = log.readUInt16LE(at + 4)
    const kind = log[at + 6]
    parts.push(log.subarray(at + HEADER, at + HEADER + length))
    at += HEADER + length
    if (kind !== 1 && kind !== 4) continue
    batches.push(Buffer.concat(parts))
    parts = []
  }
  return batches
}

/** A batch: sequence number (8 bytes), count (4), then entries of kind (1: put, 0: delete), key and, for a put, value. */
function readPuts(batch: Buffer): [key: string, value: Buffer][] {
  const puts: [string, Buffer][] = []
  let at = 12
  const readCount = () => {
    let count = 0
    for (let factor = 1; ; factor *= 128) {
      const byte = batch.readUInt8(at++)
      count += (byte & 127) * factor
      if (byte < 128) return count
    }
  }
  const readText = () => {
    const length = readCount()
    at += length
    return batch.subarray(at - length, at)
  }
  while (at < batch.length) {
    const isPut = batch[at++] === 1
    const key = readText().toString()
    if (isPut) puts.push([key, readText()])
  }
  return puts
}

function writeBatch(sequence: bigint, key: string, value: Buffer): Buffer {
  const start = Buffer.alloc(12)
  start.writeBigUInt64LE(sequence)
  start.writeUInt32LE(1, 8)
  const keyBytes = Buffer.from(key)
  const batch = Buffer.concat([
    start,
    Buffer.of(1),
    countBytes(keyBytes.length),
    keyBytes,
    countBytes(value.length),
    value,
  ])
  const header = Buffer.alloc(HEADER)
  const checksum = crc32c(Buffer.concat([Buffer.of(1), batch]))
  header.writeUInt32LE((((checksum >>> 15) | (checksum << 17)) + 0xa282ead8) >>> 0)
  header.writeUInt16LE(batch.length, 4)
  header[6] = 1
  return Buffer.concat([header, batch])
}

function countBytes(count: number): Buffer {
  const bytes: number[] = []
  for (; count > 127; count >>>= 7) bytes.push((count & 127) | 128)
  return Buffer.of(...bytes, count)
}

function crc32c(bytes: Buffer): number {
  let crc = ~0
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0x82f63b78 : 0)
  }
  return ~crc >>> 0
}
