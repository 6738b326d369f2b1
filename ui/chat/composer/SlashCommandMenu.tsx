import { SquareSlash } from "lucide-react"
import type { RefObject } from "react"
import { useShallow } from "zustand/react/shallow"
import { NamedIcon } from "../../kit/index.ts"
import { rewriteBox } from "../../kit/rewriteBox.ts"
import { CLI_ENGINES, cliEnginesAvailable } from "../../models/engines.ts"
import { useAppStore } from "../../state/store.ts"
import type { MenuToken } from "./menuToken.ts"
import { type SlashPick, slashRows } from "./slashRows.ts"
import { TypedMenu } from "./TypedMenu.tsx"

interface SlashCommandMenuProps {
  chatId: string
  token: MenuToken
  box: RefObject<HTMLTextAreaElement | null>
  anchorRef: RefObject<HTMLElement | null>
  onClose: () => void
}

export function SlashCommandMenu({ chatId, token, box, anchorRef, onClose }: SlashCommandMenuProps) {
  const sources = useAppStore(
    useShallow(({ chats, account, slashCommands, playbooks }) => {
      const engine = chats[chatId]?.engine
      return {
        engine: engine && cliEnginesAvailable(account) ? CLI_ENGINES[engine] : undefined,
        appCommands: slashCommands,
        playbooks,
      }
    }),
  )

  const pick = (name: string, what: SlashPick) => {
    const { togglePlaybookCreator, attachPlaybook } = useAppStore.getState()
    const written = what.kind === "write" ? [name, token.rest].filter(Boolean).join(" ") : token.rest
    if (box.current) rewriteBox(box.current, written, what.kind === "write" ? name.length : 0)
    if (what.kind === "app") togglePlaybookCreator(true)
    else if (what.kind === "playbook") attachPlaybook(what.playbookId, chatId)
  }

  const rows = slashRows(token.query, sources).map(({ name, description, category, icon, pick: what }) => ({
    key: name,
    section: category,
    icon: icon ? <NamedIcon name={icon} /> : <SquareSlash className="i" />,
    label: name,
    note: description,
    pick: () => pick(name, what),
  }))
  return <TypedMenu box={box} anchorRef={anchorRef} label="Commands" rows={rows} onClose={onClose} />
}
