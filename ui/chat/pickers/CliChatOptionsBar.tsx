import { ChevronDown, ClipboardList, Drama, Folder, FolderPlus, Gauge, X, Zap } from "lucide-react"
import { memo, useEffect, useRef } from "react"
import { useShallow } from "zustand/react/shallow"
import type { Chat, CliEngineId } from "../../../common/records/chat.ts"
import type { EffortLevel } from "../../../common/records/models.ts"
import { IconButton, MenuGroup, MenuItem } from "../../kit/index.ts"
import { effortLabels } from "../../models/effortLabels.ts"
import { CLI_ENGINES, type CliModelRow, cliModelEfforts } from "../../models/engines.ts"
import { lastPathPart, pickFolder } from "../../state/folders.ts"
import { useAppStore } from "../../state/store.ts"
import { PickerButton } from "./PickerButton.tsx"

interface CliChatOptionsBarProps {
  chatId: string
  engine: CliEngineId
}

/** What a command-line engine lets one choose, in place of the built-in engine's model and effort. */
export const CliChatOptionsBar = memo(function CliChatOptionsBar({ chatId, engine }: CliChatOptionsBarProps) {
  // The menus live in the engine's own table, which tells of a change by this count alone.
  useAppStore((state) => state.cliCatalogTick)
  const chat = useAppStore(useShallow((state) => optionsOf(chatId, state.chats[chatId])))
  const isFast = useAppStore((state) => state.claudeFastMode)
  const { options } = CLI_ENGINES[engine]
  const { setChatPlanMode, setClaudeFastMode } = useAppStore.getState()
  return (
    <>
      <CliModelPicker chat={chat} engine={engine} />
      <CliEffortPicker chat={chat} engine={engine} />
      {options.includes("planMode") && (
        <IconButton
          title="Plan first"
          active={chat.cliPlanMode === true}
          onClick={() => setChatPlanMode(chatId, !chat.cliPlanMode)}
        >
          <ClipboardList className="i" />
        </IconButton>
      )}
      {options.includes("addDirs") && <CliFolders chat={chat} />}
      {options.includes("persona") && <CliPersona chat={chat} />}
      {engine === "claude" && chat.claudeModel?.startsWith("opus") && (
        <IconButton title="Fast" active={isFast} onClick={() => setClaudeFastMode(!isFast)}>
          <Zap className="i" />
        </IconButton>
      )}
    </>
  )
})

type Options = ReturnType<typeof optionsOf>

/** Only these, because the chat itself changes with every word of an answer. */
function optionsOf(id: string, chat: Chat | undefined) {
  const { claudeModel, claudeEffort, cliPlanMode, cliAddDirs, cliPersona } = chat ?? {}
  return { id, claudeModel, claudeEffort, cliPlanMode, cliAddDirs, cliPersona }
}

function CliModelPicker({ chat, engine }: { chat: Options; engine: CliEngineId }) {
  const { models } = CLI_ENGINES[engine]
  const chosen = models.find(({ id }) => id === (chat.claudeModel ?? null))
  // The second one of a name is told by its hint.
  const isSecond = models.find(({ name }) => name === chosen?.name) !== chosen
  const name = chosen ? [chosen.name, isSecond && chosen.hint].filter(Boolean).join(" · ") : (chat.claudeModel ?? "")
  const hintOf = ({ name, hint, unavailable }: CliModelRow) => (unavailable ? `${name} isn't available yet` : hint)
  return (
    <PickerButton
      title="Model"
      chosen={name}
      menuWidth={240}
      menu={(close) =>
        models.map((row) => (
          <MenuItem
            key={row.id}
            hint={hintOf(row)}
            checked={row === chosen}
            disabled={row.unavailable}
            onClick={() => {
              useAppStore.getState().setChatClaudeModel(chat.id, row.id)
              close()
            }}
          >
            {row.name}
          </MenuItem>
        ))
      }
    >
      <b>{name}</b>
      <ChevronDown className="i i12" />
    </PickerButton>
  )
}

function CliEffortPicker({ chat, engine }: { chat: Options; engine: CliEngineId }) {
  const efforts = cliModelEfforts(engine, chat.claudeModel)
  if (efforts.length === 0) return null
  const chosen = efforts.find((effort) => effort === chat.claudeEffort) ?? null
  return (
    <PickerButton
      title="Reasoning effort"
      chosen={labelOf(chosen)}
      menuWidth={200}
      menu={(close) => (
        <MenuGroup label="Reasoning effort">
          {[...efforts.toReversed(), null].map((effort) => (
            <MenuItem
              key={effort}
              checked={effort === chosen}
              onClick={() => {
                useAppStore.getState().setChatClaudeEffort(chat.id, effort)
                close()
              }}
            >
              {labelOf(effort)}
            </MenuItem>
          ))}
        </MenuGroup>
      )}
    >
      <Gauge className="i i14" />
      <span>{labelOf(chosen)}</span>
    </PickerButton>
  )
}

/** The tools have levels of their own beside the common ones. */
function labelOf(effort: string | null): string {
  if (effort === null) return "Auto"
  return effortLabels[effort as EffortLevel] ?? effort.charAt(0).toUpperCase() + effort.slice(1)
}

function CliFolders({ chat }: { chat: Options }) {
  const folders = chat.cliAddDirs ?? []
  const { setChatAddDirs } = useAppStore.getState()
  const add = async () => {
    const path = await pickFolder()
    const now = useAppStore.getState().chats[chat.id]?.cliAddDirs ?? []
    if (path && !now.includes(path)) setChatAddDirs(chat.id, [...now, path])
  }
  return (
    <PickerButton
      title="More folders"
      menuWidth={280}
      menu={() => (
        <>
          <ul className="file-list">
            {folders.map((path) => (
              <li key={path} title={path}>
                <Folder className="i i14" />
                <span className="cut">{lastPathPart(path) || path}</span>
                <IconButton
                  className="small"
                  title={`Remove ${lastPathPart(path)}`}
                  onClick={() =>
                    setChatAddDirs(
                      chat.id,
                      folders.filter((other) => other !== path),
                    )
                  }
                >
                  <X className="i i14" />
                </IconButton>
              </li>
            ))}
          </ul>
          <MenuItem icon={<FolderPlus className="i" />} onClick={() => void add()}>
            Add a folder…
          </MenuItem>
        </>
      )}
    >
      ＋ Dir
    </PickerButton>
  )
}

function CliPersona({ chat }: { chat: Options }) {
  return (
    <PickerButton
      title="Persona"
      iconOnly
      active={chat.cliPersona !== undefined}
      menuWidth={320}
      menuRole="dialog"
      menu={() => <PersonaField chat={chat} />}
    >
      <Drama className="i" />
    </PickerButton>
  )
}

function PersonaField({ chat }: { chat: Options }) {
  const field = useRef<HTMLTextAreaElement>(null)
  useEffect(() => field.current?.focus({ preventScroll: true }), [])
  return (
    <textarea
      ref={field}
      className="persona"
      aria-label="Persona"
      placeholder="Who the assistant should be in this chat"
      rows={4}
      defaultValue={chat.cliPersona}
      onChange={(event) => useAppStore.getState().setChatPersona(chat.id, event.target.value)}
    />
  )
}
