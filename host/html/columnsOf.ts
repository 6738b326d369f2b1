/** How many columns and rows a cell takes. */
interface Span {
  readonly across: number
  readonly down: number
}

/** The column of each cell, counted from 0. A cell that spans several columns or rows pushes others along. */
export function columnsOf(rows: readonly (readonly Span[])[]): readonly (readonly number[])[] {
  const takenUntil: number[] = []
  return rows.map((cells, row) => {
    let next = 0
    return cells.map(({ across, down }) => {
      while ((takenUntil[next] ?? 0) > row) next++
      const column = next
      for (; next < column + across; next++) takenUntil[next] = row + down
      return column
    })
  })
}
