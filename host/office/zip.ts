import { crc32, deflateRawSync, inflateRawSync } from "node:zlib"

/** A file of a ZIP package, still packed. */
export interface ZipEntry {
  readonly name: string
  readonly isUtf8Name: boolean
  readonly method: number
  readonly isEncrypted: boolean
  /** Time and date as ZIP files write them. */
  readonly modified: number
  readonly crc: number
  readonly size: number
  readonly packed: Uint8Array
}

const END = 0x06054b50
const END_64_PLACE = 0x07064b50
const CENTRAL = 0x02014b50
const LOCAL = 0x04034b50
const END_LENGTH = 22
const MAX_COMMENT = 0xffff
const IN_EXTRA_FIELD = 0xffffffff
const SIZES_64 = 0x0001
const ENCRYPTED = 0x0001
const UTF8_NAME = 0x0800
const STORED = 0
const DEFLATED = 8

/**
 * The files of a package, in its own order. They stay packed, so that nothing but what is asked for costs time or
 * memory, and what is written back is the same to the byte. Throws when it is no ZIP package.
 */
export function readZip(bytes: Uint8Array): ZipEntry[] {
  const zip = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const entries: ZipEntry[] = []
  let packedLength = 0
  let { at, count } = findDirectory(zip)
  for (; count > 0; count--) {
    if (zip.readUInt32LE(at) !== CENTRAL) throw new Error("The ZIP directory is damaged.")
    const flags = zip.readUInt16LE(at + 8)
    const nameLength = zip.readUInt16LE(at + 28)
    const extraLength = zip.readUInt16LE(at + 30)
    const isUtf8Name = (flags & UTF8_NAME) !== 0
    const nameEnd = at + 46 + nameLength
    const [size, packedSize, place] = readLargeNumbers(zip.subarray(nameEnd, nameEnd + extraLength), [
      zip.readUInt32LE(at + 24),
      zip.readUInt32LE(at + 20),
      zip.readUInt32LE(at + 42),
    ])
    if (zip.readUInt32LE(place) !== LOCAL) throw new Error("The ZIP directory is damaged.")
    const start = place + 30 + zip.readUInt16LE(place + 26) + zip.readUInt16LE(place + 28)
    // Files that lie over each other would let a small package grow without bounds.
    packedLength += packedSize
    if (start + packedSize > zip.length || packedLength > zip.length) throw new Error("The ZIP directory is damaged.")
    entries.push({
      name: zip.toString(isUtf8Name ? "utf8" : "latin1", at + 46, nameEnd),
      isUtf8Name,
      method: zip.readUInt16LE(at + 10),
      isEncrypted: (flags & ENCRYPTED) !== 0,
      modified: zip.readUInt32LE(at + 12),
      crc: zip.readUInt32LE(at + 16),
      size,
      packed: zip.subarray(start, start + packedSize),
    })
    at = nameEnd + extraLength + zip.readUInt16LE(at + 32)
  }
  return entries
}

function findDirectory(zip: Buffer): { at: number; count: number } {
  const first = Math.max(0, zip.length - END_LENGTH - MAX_COMMENT)
  for (let end = zip.length - END_LENGTH; end >= first; end--) {
    if (zip.readUInt32LE(end) !== END) continue
    const at = zip.readUInt32LE(end + 16)
    const count = zip.readUInt16LE(end + 10)
    if (at !== IN_EXTRA_FIELD && count !== 0xffff) return { at, count }
    if (zip.readUInt32LE(end - 20) !== END_64_PLACE) break
    const large = Number(zip.readBigUInt64LE(end - 12))
    return { at: Number(zip.readBigUInt64LE(large + 48)), count: Number(zip.readBigUInt64LE(large + 32)) }
  }
  throw new Error("This is no ZIP file.")
}

type Numbers = [size: number, packedSize: number, place: number]

/** Numbers over 4 GB stand in an extra field, where some programs put all of them. */
function readLargeNumbers(extra: Buffer, numbers: Numbers): Numbers {
  for (let at = 0; at + 4 <= extra.length; at += 4 + extra.readUInt16LE(at + 2)) {
    if (extra.readUInt16LE(at) !== SIZES_64) continue
    let next = at + 4
    return numbers.map((number) => {
      if (number !== IN_EXTRA_FIELD) return number
      next += 8
      return Number(extra.readBigUInt64LE(next - 8))
    }) as Numbers
  }
  return numbers
}

/** Throws when the content is damaged, or longer than `maxBytes`: what a package says about its sizes may be a lie. */
export function unpack(entry: ZipEntry, maxBytes: number): Buffer {
  const { name, method, packed } = entry
  if (entry.isEncrypted) throw new Error(`${name} is protected by a password.`)
  if (entry.size > maxBytes) throw new Error(`${name} is too large: ${Math.round(entry.size / 1_000_000)} MB.`)
  if (method !== STORED && method !== DEFLATED) throw new Error(`${name} is packed in a way that cannot be read.`)
  let content: Buffer
  try {
    content = method === STORED ? Buffer.from(packed) : inflateRawSync(packed, { maxOutputLength: maxBytes })
  } catch (error) {
    const isTooLarge = (error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE"
    throw new Error(isTooLarge ? `${name} is too large.` : `${name} is damaged.`)
  }
  if (crc32(content) !== entry.crc) throw new Error(`${name} is damaged.`)
  return content
}

const NEW_YEAR_1980 = 0x00210000

export function pack(name: string, content: Uint8Array): ZipEntry {
  return {
    name,
    isUtf8Name: true,
    method: DEFLATED,
    isEncrypted: false,
    modified: NEW_YEAR_1980,
    crc: crc32(content),
    size: content.length,
    packed: deflateRawSync(content, { level: 6 }),
  }
}

export function writeZip(entries: readonly ZipEntry[]): Buffer {
  const files: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let place = 0
  for (const entry of entries) {
    const name = Buffer.from(entry.name, entry.isUtf8Name ? "utf8" : "latin1")
    // What both headers say of the file.
    const facts = Buffer.alloc(26)
    facts.writeUInt16LE(20, 0)
    facts.writeUInt16LE((entry.isUtf8Name ? UTF8_NAME : 0) | (entry.isEncrypted ? ENCRYPTED : 0), 2)
    facts.writeUInt16LE(entry.method, 4)
    facts.writeUInt32LE(entry.modified, 6)
    facts.writeUInt32LE(entry.crc, 10)
    facts.writeUInt32LE(entry.packed.length, 14)
    facts.writeUInt32LE(entry.size, 18)
    facts.writeUInt16LE(name.length, 22)
    const rest = Buffer.alloc(14)
    rest.writeUInt32LE(place, 10)
    files.push(signature(LOCAL), facts, name, entry.packed)
    directory.push(signature(CENTRAL), Buffer.from([20, 0]), facts, rest, name)
    place += 4 + facts.length + name.length + entry.packed.length
  }
  const end = Buffer.alloc(END_LENGTH)
  end.writeUInt32LE(END, 0)
  end.writeUInt16LE(entries.length, 8)
  end.writeUInt16LE(entries.length, 10)
  end.writeUInt32LE(
    directory.reduce((length, piece) => length + piece.length, 0),
    12,
  )
  end.writeUInt32LE(place, 16)
  return Buffer.concat([...files, ...directory, end])
}

function signature(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
