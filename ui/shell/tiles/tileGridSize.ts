/** The grid that holds so many panels of the workspace. */
export function tileGridSize(count: number): { cols: number; rows: number } {
  if (count <= 1) return { cols: 1, rows: 1 }
  const cols = Math.ceil(Math.sqrt(count))
  return { cols, rows: Math.ceil(count / cols) }
}
