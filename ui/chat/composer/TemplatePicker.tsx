import { LayoutTemplate, Plus, Trash2 } from "lucide-react"
import { memo } from "react"
import { getBridge } from "../../bridge.ts"
import { IconButton, MenuItem, SectionLabel } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { PickerButton } from "../pickers/PickerButton.tsx"
import { playbookSlug } from "./slashRows.ts"

const DASHBOARD_PLAYBOOK = "data-dashboard"

/** The templates that the dashboard playbook starts from. */
export const TemplatePicker = memo(function TemplatePicker({ chatId }: { chatId: string }) {
  const isOffered = useAppStore(({ chats, playbooks }) => {
    const playbook = playbooks.find(({ id }) => id === chats[chatId]?.playbookId)
    return playbook !== undefined && playbookSlug(playbook) === DASHBOARD_PLAYBOOK
  })
  const chosen = useAppStore((state) => state.chats[chatId]?.templateIds)
  if (!isOffered || !getBridge()?.templates) return null
  return (
    <PickerButton
      title="Dashboard templates"
      iconOnly
      active={Boolean(chosen?.length)}
      menuWidth={320}
      menu={() => <TemplateMenu chatId={chatId} chosen={chosen ?? []} />}
    >
      <LayoutTemplate className="i" />
    </PickerButton>
  )
})

function TemplateMenu({ chatId, chosen }: { chatId: string; chosen: readonly string[] }) {
  const templates = useAppStore((state) => state.templates)
  const { setChatTemplates, addTemplates, deleteTemplate } = useAppStore.getState()
  const choose = (id: string, isChosen: boolean) =>
    setChatTemplates(isChosen ? [...chosen, id] : chosen.filter((other) => other !== id), chatId)
  return (
    <>
      <SectionLabel>Dashboard templates</SectionLabel>
      <div className="choices">
        {templates.map(({ id, name }) => (
          <div key={id} className="removable">
            <MenuItem
              role="menuitemcheckbox"
              checked={chosen.includes(id)}
              title={name}
              hint={chosen[0] === id ? "The dashboard is built on this one" : undefined}
              onClick={() => choose(id, !chosen.includes(id))}
            >
              {name}
            </MenuItem>
            <IconButton
              className="small"
              danger
              title={`Delete ${name}`}
              onClick={() => {
                choose(id, false)
                void deleteTemplate(id)
              }}
            >
              <Trash2 className="i i14" />
            </IconButton>
          </div>
        ))}
      </div>
      {templates.length === 0 && <p className="menu-empty">HTML files that dashboards should look like</p>}
      <MenuItem icon={<Plus className="i" />} onClick={() => void addTemplates()}>
        Add templates…
      </MenuItem>
    </>
  )
}
