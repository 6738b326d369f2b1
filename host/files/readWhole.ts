import { fstatSync, readSync } from "node:fs"

const MAX_BYTES = 1_000_000_000

/**
 * The content of an open file from its beginning, wherever the descriptor stands. For worker threads: they get files as
 * descriptors, which all threads of the host share, so that the caller decides what may be opened and nothing is copied
 * between threads.
 */
export function readWhole(file: number): Buffer {
  const { size } = fstatSync(file)
  if (size > MAX_BYTES) throw new Error(`The file is too large: ${(size / 1e9).toFixed(1)} GB.`)
  const bytes = Buffer.alloc(size)
  let length = 0
  while (length < size) {
    const read = readSync(file, bytes, length, size - length, length)
    if (read === 0) break
    length += read
  }
  return bytes.subarray(0, length)
}
