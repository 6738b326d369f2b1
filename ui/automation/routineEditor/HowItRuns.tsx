import { FolderOpen } from "lucide-react"
import type { Routine } from "../../../common/records/automation.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"
import { permissionModeOf } from "../../../common/tools/permissionModeOf.ts"
import { useModelName } from "../../chat/cards/useModelName.ts"
import { IconButton, SegmentedControl } from "../../kit/index.ts"
import { pickFolder, workingFolder } from "../../state/folders.ts"
import { useAppStore } from "../../state/store.ts"
import { permissionModeLabels } from "../../tools/permissions.ts"
import { ModelAndThinking } from "../builder/ModelAndThinking.tsx"
import { LabeledField } from "../fields/LabeledField.tsx"
import { TextField } from "../fields/TextField.tsx"
import { liveChatOf, modeNow } from "../routines/routineChat.ts"
import { needsApprovals, REFUSED_IN_AUTO } from "../routines/routineLimits.ts"
import { ROUTINE_PERMISSION_MODES } from "../routines/routineToolSchemas.ts"

interface HowItRunsProps {
  draft: Routine
  patch: (fields: Partial<Routine>) => void
}

export function HowItRuns({ draft, patch }: HowItRunsProps) {
  const { target } = draft
  return target?.kind === "chat" ? <AsInChat chatId={target.chatId} /> : <AsChosen draft={draft} patch={patch} />
}

function AsInChat({ chatId }: { chatId: string }) {
  const model = useModelName(useAppStore(({ chats }) => chats[chatId]?.model))
  const folder = useAppStore((state) => workingFolder(state, chatId))
  const mode = useAppStore(({ chats }) => permissionModeOf(chats[chatId]))
  const isKnown = useAppStore(({ chats }) => chatId in chats)
  return (
    <>
      <p className="hint">
        Inherited from the chat you picked — its assistant, model, working folder and permission mode.
      </p>
      {isKnown && (
        <dl className="inherited">
          <dt>Model</dt>
          <dd>{model || "Auto"}</dd>
          <dt>Working folder</dt>
          <dd>{folder || "No folder — file tools will fail"}</dd>
          <dt>Tool permissions</dt>
          <dd>{permissionModeLabels[mode]}</dd>
        </dl>
      )}
      {isKnown && <ApprovalsHint mode={mode} />}
    </>
  )
}

function AsChosen({ draft, patch }: HowItRunsProps) {
  const { model = "", effort, folder, projectId, permissionMode = "auto" } = draft
  const projectFolder = useAppStore((state) => state.projects.find(({ id }) => id === projectId)?.path)
  const modeInChat = useAppStore((state) => {
    const live = liveChatOf(state, draft)
    return live ? modeNow(live, permissionMode) : permissionMode
  })
  const chooseFolder = async () => {
    const path = await pickFolder()
    if (path) patch({ folder: path })
  }
  return (
    <>
      <ModelAndThinking model={model} effort={effort} onChange={patch} />
      <LabeledField
        label="Working folder"
        hint="Where the run's tools read and write. Defaults to the project's folder."
      >
        <TextField
          mono
          label="Working folder"
          placeholder={folder || projectFolder || "No folder — file tools will fail"}
          value={folder ?? ""}
          onChange={(path) => patch({ folder: path || undefined })}
        >
          <IconButton title="Choose a folder" onClick={() => void chooseFolder()}>
            <FolderOpen className="i" />
          </IconButton>
        </TextField>
      </LabeledField>
      <LabeledField
        label="Tool permissions"
        hint="Modes that ask for approval are not offered: a scheduled run has nobody to ask."
      >
        <SegmentedControl
          label="Tool permissions"
          value={permissionMode}
          onChange={(mode) => patch({ permissionMode: mode })}
          options={ROUTINE_PERMISSION_MODES.map((mode) => ({ value: mode, label: permissionModeLabels[mode] }))}
        />
      </LabeledField>
      {modeInChat !== permissionMode && (
        <p className="hint warn">
          The chat that it keeps going is set to “{permissionModeLabels[modeInChat]}”, and the stricter of the two
          counts.
        </p>
      )}
      <ApprovalsHint mode={modeInChat} />
    </>
  )
}

function ApprovalsHint({ mode }: { mode: PermissionMode }) {
  if (mode === "auto") {
    return (
      <p className="hint">
        “{permissionModeLabels.auto}” refuses what it would ask about if you were there: {REFUSED_IN_AUTO}. The run says
        what was refused.
      </p>
    )
  }
  if (!needsApprovals(mode)) return null
  return (
    <p className="hint warn">
      “{permissionModeLabels[mode]}” asks for approval, and a scheduled run has nobody to ask. Choose another mode in
      the chat first.
    </p>
  )
}
