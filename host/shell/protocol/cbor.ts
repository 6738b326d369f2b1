import type { Readable } from "node:stream"

/**
 * The form in which the browser speaks over its pipe. Every object and every list stands in an envelope: the three
 * bytes d8 18 5a, the length of its content in four bytes, then the items between a first byte and `END`.
 */
const HEADER_SIZE = 7
const END = 0xff

/** Calls `take` with each message of the browser, in order. */
export function readMessages(stream: Readable, take: (message: unknown) => void): void {
  let size = HEADER_SIZE // of the next part: a header, or the content that it has announced
  stream.on("readable", () => {
    // `read` answers null until the part is complete, and joins its pieces only then.
    for (let part: Buffer | null = stream.read(size); part?.length === size; part = stream.read(size)) {
      const isHeader = part[0] === 0xd8
      if (!isHeader) take(decode(part))
      size = isHeader ? part.readUInt32BE(3) : HEADER_SIZE
    }
  })
}

/** Reads the content of an envelope. Bytes become a `Buffer`, which shares the memory of `bytes`. */
function decode(bytes: Buffer): unknown {
  let at = 0

  function take(size: number): Buffer {
    at += size
    return bytes.subarray(at - size, at)
  }

  function readCount(info: number): number {
    if (info < 24) return info
    if (info === 27) return Number(take(8).readBigUInt64BE())
    return take(2 ** (info - 24)).readUIntBE(0, 2 ** (info - 24))
  }

  function readList(): unknown[] {
    const items: unknown[] = []
    while (bytes[at] !== END) items.push(readValue())
    at++
    return items
  }

  function readObject(): unknown {
    const entries: [string, unknown][] = []
    while (bytes[at] !== END) entries.push([readValue() as string, readValue()])
    at++
    return Object.fromEntries(entries)
  }

  function readValue(): unknown {
    const first = bytes[at++] as number
    const info = first & 31
    switch (first >> 5) {
      case 0:
        return readCount(info)
      case 1:
        return -1 - readCount(info)
      case 2: // text with letters beyond Latin
        return take(readCount(info)).toString("utf16le")
      case 3:
        return take(readCount(info)).toString("utf8")
      case 4:
        return readList()
      case 5:
        return readObject()
      case 7:
        return info === 27 ? take(8).readDoubleBE() : [false, true, null][info - 20]
      default:
        if (readCount(info) === 22) return take(readCount((bytes[at++] as number) & 31))
        at += HEADER_SIZE - 2
        return readValue()
    }
  }

  return readValue()
}

export function encodeMessage(message: object): Buffer {
  return Buffer.concat(encode(message))
}

/** Answers pieces, so that a large value is copied only once, when they are joined. */
function encode(value: unknown): Buffer[] {
  if (value === null) return [Buffer.of(0xf6)]
  if (typeof value === "boolean") return [Buffer.of(value ? 0xf5 : 0xf4)]
  if (typeof value === "number") return [encodeNumber(value)]
  if (typeof value === "string") return encodeText(value)
  if (value instanceof Uint8Array)
    return [Buffer.of(0xd6), head(2, value.length), Buffer.from(value.buffer, value.byteOffset, value.length)]
  const isList = Array.isArray(value)
  const items = isList
    ? value
    : Object.entries(value as object).flatMap((entry) => (entry[1] === undefined ? [] : entry))
  const content = [Buffer.of(isList ? 0x9f : 0xbf), ...items.flatMap(encode), Buffer.of(END)]
  const size = content.reduce((sum, part) => sum + part.length, 0)
  return [Buffer.of(0xd8, 0x18), head(2, size), ...content]
}

function encodeText(text: string): Buffer[] {
  const bytes = Buffer.from(text)
  return [head(3, bytes.length), bytes]
}

function encodeNumber(number: number): Buffer {
  const isShort = Number.isInteger(number) && Math.abs(number) < 2 ** 31
  if (isShort) return number < 0 ? head(1, -1 - number) : head(0, number)
  const bytes = Buffer.alloc(9, 0xfb)
  bytes.writeDoubleBE(number, 1)
  return bytes
}

function head(kind: number, count: number): Buffer {
  const bytes = Buffer.of((kind << 5) | 26, 0, 0, 0, 0)
  bytes.writeUInt32BE(count, 1)
  return bytes
}
