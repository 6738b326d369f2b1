import { promisify } from "node:util"
import { crc32, deflate } from "node:zlib"

const SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex")
const RED_GREEN_BLUE_ALPHA = 6

export async function encodePng(width: number, height: number, rgba: Uint8Array): Promise<Buffer> {
  const rowLength = width * 4
  // Each row begins with the number of its filter, which is none.
  const rows = Buffer.alloc((rowLength + 1) * height)
  for (let y = 0; y < height; y++) rows.set(rgba.subarray(y * rowLength, (y + 1) * rowLength), y * (rowLength + 1) + 1)
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, RED_GREEN_BLUE_ALPHA, 0, 0, 0], 8)
  const data = await promisify(deflate)(rows)
  return Buffer.concat([SIGNATURE, chunk("IHDR", header), chunk("IDAT", data), chunk("IEND", Buffer.alloc(0))])
}

function chunk(type: string, data: Uint8Array): Buffer {
  const bytes = Buffer.alloc(12 + data.length)
  bytes.writeUInt32BE(data.length, 0)
  bytes.write(type, 4, "latin1")
  bytes.set(data, 8)
  bytes.writeUInt32BE(crc32(bytes.subarray(4, 8 + data.length)), 8 + data.length)
  return bytes
}
