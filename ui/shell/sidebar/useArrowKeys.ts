import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect, useRef, useState } from "react"
import { useAppStore } from "../../state/store.ts"
import type { TreeRow } from "./tree.ts"

/** Up and down go from row to row, left and right fold and unfold. */
export function useArrowKeys(tree: RefObject<HTMLElement | null>, rows: readonly TreeRow[]) {
  const activeChatId = useAppStore((state) => state.activeChatId)
  const [focused, setFocused] = useState<string | null>(null)
  const shouldFocus = useRef(false)
  const has = (key: string | null) => key !== null && rows.some((row) => row.key === key)
  const tabStop = has(focused) ? focused : has(`chat:${activeChatId}`) ? `chat:${activeChatId}` : (rows[0]?.key ?? null)

  const rowElement = (key: string) => tree.current?.querySelector<HTMLElement>(`[data-row="${CSS.escape(key)}"]`)
  useEffect(() => {
    if (!shouldFocus.current || focused === null) return
    shouldFocus.current = false
    const element = tree.current?.querySelector<HTMLElement>(`[data-row="${CSS.escape(focused)}"]`)
    element?.focus({ preventScroll: true })
    element?.scrollIntoView({ block: "nearest" })
  }, [focused, tree])

  const onKeyDown = (event: KeyboardEvent) => {
    const at = rows.findIndex((row) => row.key === tabStop)
    const row = rows[at]
    const element = row && rowElement(row.key)
    if (!element || event.target !== element || event.altKey || event.ctrlKey || event.metaKey) return
    const isOpen = element.getAttribute("aria-expanded")
    const go = (to: TreeRow | undefined) => {
      if (!to) return
      shouldFocus.current = true
      setFocused(to.key)
    }
    if (event.key === "ArrowDown") go(rows[at + 1])
    else if (event.key === "ArrowUp") go(rows[at - 1])
    else if (event.key === "Home") go(rows[0])
    else if (event.key === "End") go(rows.at(-1))
    else if (event.key === "ArrowRight") isOpen === "false" ? element.click() : isOpen && go(rows[at + 1])
    else if (event.key === "ArrowLeft")
      isOpen === "true" ? element.click() : go(rows.slice(0, at).findLast(isAbove(row)))
    else return
    event.preventDefault()
  }
  const onFocus = (event: FocusEvent) => {
    const key = event.target.closest<HTMLElement>("[data-row]")?.dataset.row
    if (key) setFocused(key)
  }
  return { tabStop, onKeyDown, onFocus }
}

const levelOf = (row: TreeRow) => (row.kind === "project" ? 1 : row.kind === "group" ? 2 : row.depth + 2)
const isAbove = (row: TreeRow) => (other: TreeRow) => levelOf(other) < levelOf(row)
