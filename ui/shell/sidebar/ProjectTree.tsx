import { type CSSProperties, memo, useDeferredValue, useEffect, useMemo, useRef, useState } from "react"
import { forkDepthAndParent } from "../../kit/display/forkDepth.ts"
import { cx, LoadingState, useRowWindow } from "../../kit/index.ts"
import { useViewport } from "../../kit/viewport.ts"
import { type AppStore, useAppStore } from "../../state/store.ts"
import { useChatsShallow } from "../../state/useChatsShallow.ts"
import { ChatRow } from "./ChatRow.tsx"
import { draggedChatId } from "./chatDrag.ts"
import { GroupRow } from "./GroupRow.tsx"
import { ProjectRow } from "./ProjectRow.tsx"
import { TerminalRow } from "./TerminalRow.tsx"
import { buildTree, type TreeRow } from "./tree.ts"
import { useArrowKeys } from "./useArrowKeys.ts"
import { useOpenedRow } from "./useOpenedRow.ts"

const FOLDING_MS = 200

/** Projects, groups, chats and terminals. Only the rows in view are drawn. */
export const ProjectTree = memo(function ProjectTree({ filter }: { filter: string }) {
  const projects = useAppStore((state) => state.projects)
  const terminals = useAppStore((state) => state.terminals)
  const chats = useChatsShallow()
  const comingChatIds = useAppStore((state) => state.comingChatIds)
  const { isMobile } = useViewport()
  const rowHeightPx = isMobile ? 40 : 28
  const shownFilter = useDeferredValue(filter)
  const rows = useMemo(
    () => buildTree({ projects, chats, terminals, coming: new Set(comingChatIds) }, shownFilter, rowHeightPx),
    [projects, chats, terminals, comingChatIds, shownFilter, rowHeightPx],
  )
  const tops = useMemo(() => rows.map((row) => row.topPx), [rows])

  const scroller = useRef<HTMLDivElement>(null)
  const { first, end } = useRowWindow(scroller, tops)
  const { tabStop, onKeyDown, onFocus } = useArrowKeys(scroller, rows)
  useOpenedRow(scroller, rows, rowHeightPx, shownFilter !== "")
  const isFolding = useFolding(projects)
  // A row that has the focus or is being dragged has to stay, wherever the list was scrolled to.
  const kept = [tabStop, draggedChatId && `chat:${draggedChatId}`]
  const drawn = rows.filter((row, i) => (i >= first && i < end) || kept.includes(row.key))

  // The list stays while it is empty: its scrolling is being watched.
  const last = rows.at(-1)
  return (
    <>
      {!last &&
        (comingChatIds.length > 0 ? (
          <LoadingState />
        ) : (
          <p className="tree-empty" role="status">
            Nothing matches “{shownFilter}”.
          </p>
        ))}
      <div
        ref={scroller}
        className="tree"
        role="tree"
        aria-label="Projects"
        data-focus-home='[tabindex="0"]'
        onKeyDown={onKeyDown}
        onFocus={onFocus}
      >
        <div className={cx("rows", { folding: isFolding })} style={{ height: last ? last.topPx + rowHeightPx : 0 }}>
          {drawn.map((row) => (
            <div key={row.key} {...placeOf(row)}>
              <Row row={row} chats={chats} isTabStop={row.key === tabStop} />
            </div>
          ))}
        </div>
      </div>
    </>
  )
})

function Row({ row, chats, isTabStop }: { row: TreeRow; chats: AppStore["chats"]; isTabStop: boolean }) {
  const inTree = { rowKey: row.key, isTabStop }
  switch (row.kind) {
    case "project":
      return <ProjectRow {...inTree} project={row.project} isOpen={row.isOpen} />
    case "group":
      return <GroupRow {...inTree} group={row.group} projectId={row.projectId} chatCount={row.chatCount} />
    case "terminal":
      return <TerminalRow {...inTree} terminal={row.terminal} depth={row.depth} />
    case "chat": {
      const { depth: forkDepth, parentTitle } = forkDepthAndParent(row.chat, chats)
      const { chat, depth, projectId, groupId } = row
      return <ChatRow {...inTree} {...{ chat, depth, projectId, groupId, forkDepth, parentTitle }} />
    }
  }
}

/** Where a row stands, with its part of the bracket around linked chats. */
function placeOf(row: TreeRow) {
  const bracket = row.kind === "chat" ? row.bracket : undefined
  const style: CSSProperties & Record<"--c", string | undefined> = {
    translate: `0 ${row.topPx}px`,
    "--c": bracket?.color,
  }
  return {
    role: "none",
    className: cx("place", row.kind === "project" && "top", bracket && `linked ${bracket.part}`),
    style,
    title: bracket && `${bracket.count} linked chats - right-click any to manage`,
  }
}

/** True for a moment after something was folded or unfolded, so that the rows glide to their new places. */
function useFolding(projects: AppStore["projects"]): boolean {
  const folded = projects.map((project) => [project.collapsed, project.groups.map((group) => group.collapsed)])
  const state = JSON.stringify(folded)
  const [settled, setSettled] = useState(state)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(state), FOLDING_MS)
    return () => clearTimeout(timer)
  }, [state])
  return settled !== state
}
