import { ChevronDown, Folder, Trash2 } from "lucide-react"
import { type CSSProperties, useRef, useState } from "react"
import { type ChatGroup, groupColorNames } from "../../../common/records/workspace.ts"
import { GROUP_COLORS } from "../../kit/display/groupColors.ts"
import { AnchoredPopover, cx, IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useHeaderDrop } from "./headerDrop.ts"
import { type RowInTree, RowName, SidebarRow } from "./SidebarRow.tsx"

interface GroupRowProps extends RowInTree {
  group: ChatGroup
  projectId: string
  /** Of the chats that the filter leaves. */
  chatCount: number
}

export function GroupRow({ group, projectId, chatCount, ...row }: GroupRowProps) {
  const { isOver, ...drop } = useHeaderDrop({ projectId, groupId: group.id })
  const style: CSSProperties & Record<"--c", string | undefined> = { "--c": GROUP_COLORS[group.color] }
  return (
    <SidebarRow
      {...row}
      {...drop}
      level={2}
      className={cx("group", { closed: group.collapsed, over: isOver })}
      style={style}
      aria-expanded={!group.collapsed}
      onClick={() => useAppStore.getState().toggleGroupCollapsed(projectId, group.id)}
      tools={
        <>
          {" "}
          <IconButton
            title="Delete group (keeps its chats — moves them out of the group)"
            danger
            className="small"
            onClick={() => useAppStore.getState().deleteGroup(projectId, group.id)}
          >
            <Trash2 className="i i12" />
          </IconButton>
        </>
      }
    >
      <ChevronDown className="i i12" />
      <GroupColorButton group={group} projectId={projectId} />
      <Folder className="i i14" />
      <RowName>{group.name}</RowName>
      <small>{chatCount}</small>
    </SidebarRow>
  )
}

function GroupColorButton({ group, projectId }: { group: ChatGroup; projectId: string }) {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div role="group" className="contents">
      <button
        ref={button}
        type="button"
        className="hue-button"
        title="Change group color"
        aria-label="Change group color"
        aria-haspopup="menu"
        tabIndex={-1}
        onClick={(event) => {
          event.stopPropagation()
          setIsOpen(!isOpen)
        }}
      >
        <i className="hue" />
      </button>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        placement="down"
        width={132}
        className="hues"
        role="menu"
        label="Group color"
      >
        {groupColorNames.map((name) => (
          <button
            key={name}
            type="button"
            role="menuitemradio"
            aria-checked={name === group.color}
            title={name}
            aria-label={name}
            style={{ background: GROUP_COLORS[name] }}
            onClick={() => {
              useAppStore.getState().setGroupColor(projectId, group.id, name)
              setIsOpen(false)
            }}
          />
        ))}
      </AnchoredPopover>
    </div>
  )
}
