/** A letter, in thousandths of the typeface's size. */
export interface DrawnLetter {
  readonly width: number
  readonly outline: readonly Step[]
}

/** A step of an outline: M moves, L is a line, Q and C are curves, and Z ends one. */
export interface Step {
  readonly type: string
  readonly values: readonly number[]
}

const STRINGS = 391
const KIND = 0x0c1e
const COUNT = 0x0c22
const FAMILIES = 0x0c24
const FAMILY_OF = 0x0c25
const NUMBERS = 15
const LETTERS = 17
const WIDTHS = 18
const USUAL_WIDTH = 20

/**
 * Letters as a typeface in the Compact Font Format. They have no names but their numbers, from 1 on: whoever uses it tells
 * what each of them says.
 */
export function writeTypeface(name: string, letters: readonly DrawnLetter[]): Uint8Array {
  const count = letters.length + 1
  const drawings = tableOf([{ width: 500, outline: [] }, ...letters].map(drawingOf))
  const widths = entry([0], USUAL_WIDTH)
  const numbers = Buffer.from([2, ...twoBytes(1), ...twoBytes(count - 2)])
  const families = Buffer.from([3, ...twoBytes(1), ...twoBytes(0), 0, ...twoBytes(count)])
  const names = tableOf([Buffer.from(name)])
  const strings = Buffer.concat([tableOf([Buffer.from("Adobe"), Buffer.from("Identity")]), Buffer.from(twoBytes(0))])

  /** The whole file, when its parts begin behind so many bytes. */
  const withParts = (start: number): Buffer => {
    const parts = [numbers, families, drawings, widths]
    const places = parts.map((_, index) => parts.slice(0, index).reduce((at, { length }) => at + length, start))
    const family = tableOf([entry([widths.length, places[3]!], WIDTHS)])
    const contents = Buffer.concat([
      entry([STRINGS, STRINGS + 1, 0], KIND),
      entry([count], COUNT),
      entry([places[0]!], NUMBERS),
      entry([places[1]!], FAMILY_OF),
      entry([places[2]!], LETTERS),
      entry([places[3]! + widths.length], FAMILIES),
    ])
    const head = Buffer.concat([Buffer.from([1, 0, 4, 4]), names, tableOf([contents]), strings])
    return start === head.length ? Buffer.concat([head, ...parts, family]) : withParts(head.length)
  }
  return withParts(0)
}

const twoBytes = (value: number): number[] => [value >> 8, value & 0xff]

function tableOf(items: readonly Buffer[]): Buffer {
  const ends = Buffer.alloc(4 * items.length + 4)
  let end = 1
  ends.writeUInt32BE(end)
  for (const [index, item] of items.entries()) {
    end += item.length
    ends.writeUInt32BE(end, 4 * index + 4)
  }
  return Buffer.concat([Buffer.from([...twoBytes(items.length), 4]), ends, ...items])
}

/** Every number takes five bytes, whatever it is. */
function entry(values: readonly number[], key: number): Buffer {
  const bytes = values.flatMap((value) => [29, ...twoBytes(value >>> 16), ...twoBytes(value & 0xffff)])
  return Buffer.from([...bytes, ...(key > 0xff ? twoBytes(key) : [key])])
}

const MOVE = 21
const LINE = 5
const CURVE = 8
const END = 14

function drawingOf({ width, outline }: DrawnLetter): Buffer {
  const bytes = numberIn(width)
  let [x, y] = [0, 0]
  const draw = (points: readonly number[], operator: number) => {
    for (const [index, value] of points.entries()) {
      const place = Math.round(value)
      if (index % 2 === 0) {
        bytes.push(...numberIn(place - x))
        x = place
      } else {
        bytes.push(...numberIn(place - y))
        y = place
      }
    }
    bytes.push(operator)
  }
  for (const { type, values } of outline) {
    if (type === "M") draw(values, MOVE)
    if (type === "L") draw(values, LINE)
    if (type === "C") draw(values, CURVE)
    if (type === "Q") {
      const [overX, overY, toX, toY] = values as [number, number, number, number]
      const toward = (from: number, over: number) => from + (2 / 3) * (over - from)
      draw([toward(x, overX), toward(y, overY), toward(toX, overX), toward(toY, overY), toX, toY], CURVE)
    }
  }
  return Buffer.from([...bytes, END])
}

const numberIn = (value: number): number[] => [28, ...twoBytes(Math.round(value) & 0xffff)]
