import {
  concatTransformationMatrix,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
  type RGB,
  rgb,
} from "@cantoo/pdf-lib"
import type { Point } from "../text/point.ts"
import type { Color } from "./colors.ts"

/** Numbers of a page's content, as short as they can be. */
export const shortNumber = (value: number): string => String(Math.round(value * 100) / 100 || 0)

export const numbers = (...values: readonly number[]): string => values.map(shortNumber).join(" ")

export const inked = (color: Color): RGB => rgb(...(color as [number, number, number]))

/** Lets `draw` work in the space of a text that stands at an angle. */
export function drawAlong(page: PDFPage, angle: number, draw: () => void): void {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  page.pushOperators(pushGraphicsState(), concatTransformationMatrix(cos, sin, -sin, cos, 0, 0))
  draw()
  page.pushOperators(popGraphicsState())
}

/** What a reader sees of a page: the part within its crop box, turned as the page says. */
export interface View {
  readonly width: number
  readonly height: number
  /** From the lower left corner as it is seen. */
  toPage(place: Point): Point
  fromPage(place: Point): Point
}

export function viewOf(page: PDFPage): View {
  const { x: left, y: bottom, width, height } = page.getCropBox()
  switch (((page.getRotation().angle % 360) + 360) % 360) {
    case 90:
      return {
        width: height,
        height: width,
        toPage: ({ x, y }) => ({ x: left + width - y, y: bottom + x }),
        fromPage: ({ x, y }) => ({ x: y - bottom, y: left + width - x }),
      }
    case 180:
      return {
        width,
        height,
        toPage: ({ x, y }) => ({ x: left + width - x, y: bottom + height - y }),
        fromPage: ({ x, y }) => ({ x: left + width - x, y: bottom + height - y }),
      }
    case 270:
      return {
        width: height,
        height: width,
        toPage: ({ x, y }) => ({ x: left + y, y: bottom + height - x }),
        fromPage: ({ x, y }) => ({ x: bottom + height - y, y: x - left }),
      }
    default:
      return {
        width,
        height,
        toPage: ({ x, y }) => ({ x: left + x, y: bottom + y }),
        fromPage: ({ x, y }) => ({ x: x - left, y: y - bottom }),
      }
  }
}

/** The place that `at` gives on the page, each number 0 when it is none. */
export function pointOf(at: unknown): Point | undefined {
  if (!Array.isArray(at)) return undefined
  const [x, y] = at.map((value) => Number(value) || 0)
  return { x: x ?? 0, y: y ?? 0 }
}
