import { Menu } from "lucide-react"
import { useRef, useState } from "react"
import { AnchoredPopover, IconButton, MenuGroup, MenuItem } from "../../kit/index.ts"
import { orgDisabledTabs } from "../../models/orgPolicy.ts"
import { useAppStore } from "../../state/store.ts"
import { MENU_GROUPS, runAppMenuItem } from "./menuGroups.ts"

export function AppMenu() {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const account = useAppStore((state) => state.account)
  const disabled = orgDisabledTabs(account)

  return (
    <>
      <IconButton ref={button} title="App menu" active={isOpen} aria-haspopup="menu" onClick={() => setIsOpen(!isOpen)}>
        <Menu className="i" />
      </IconButton>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        placement="down"
        className="app-menu"
        role="menu"
        label="App menu"
      >
        {MENU_GROUPS.map((group) => (
          <MenuGroup key={group.name} label={group.name}>
            {group.items
              .filter(({ tab }) => !tab || !disabled.has(tab))
              .map((item) => (
                <MenuItem
                  key={item.label}
                  onClick={() => {
                    setIsOpen(false)
                    runAppMenuItem(item)
                  }}
                >
                  {item.label}
                </MenuItem>
              ))}
          </MenuGroup>
        ))}
      </AnchoredPopover>
    </>
  )
}
