import { Paperclip } from "lucide-react"
import { memo, useCallback, useMemo } from "react"
import type { EffortLevel } from "../../../common/records/models.ts"
import { getBridge } from "../../bridge.ts"
import { IconButton } from "../../kit/index.ts"
import { cliEnginesAvailable } from "../../models/engines.ts"
import { useAppStore } from "../../state/store.ts"
import { PersonalModelMenu } from "../personalModel/PersonalModelMenu.tsx"
import { CliAccess } from "../pickers/CliAccess.tsx"
import { CliChatOptionsBar } from "../pickers/CliChatOptionsBar.tsx"
import { DeepDivePicker } from "../pickers/DeepDivePicker.tsx"
import { EffortPicker } from "../pickers/EffortPicker.tsx"
import { EnginePicker } from "../pickers/EnginePicker.tsx"
import { FolderButton } from "../pickers/FolderButton.tsx"
import { ModelPicker } from "../pickers/ModelPicker.tsx"
import { PermissionPicker } from "../pickers/PermissionPicker.tsx"
import { PlaybookFiles } from "./PlaybookFiles.tsx"
import { TemplatePicker } from "./TemplatePicker.tsx"
import { attachPickedFiles } from "./useFileDrop.ts"

/** How the next message is answered: by which model, with which rights, where, and with which files. */
export const ComposerControls = memo(function ComposerControls({ chatId }: { chatId: string }) {
  const engine = useAppStore(({ chats, account }) => cliEnginesAvailable(account) && chats[chatId]?.engine)
  return (
    <>
      <EnginePicker chatId={chatId} />
      {engine ? <CliChatOptionsBar chatId={chatId} engine={engine} /> : <ModelAndEffort chatId={chatId} />}
      {engine ? <CliAccess chatId={chatId} engine={engine} /> : <PermissionPicker chatId={chatId} />}
      <FolderButton chatId={chatId} />
      <i className="rule" />
      {getBridge()?.pickAttachments && (
        <IconButton title="Attach files" onClick={() => void attachPickedFiles(chatId)}>
          <Paperclip className="i" />
        </IconButton>
      )}
      <DeepDivePicker chatId={chatId} />
      <PlaybookFiles chatId={chatId} />
      <TemplatePicker chatId={chatId} />
    </>
  )
})

function ModelAndEffort({ chatId }: { chatId: string }) {
  const model = useAppStore((state) => state.chats[chatId]?.model ?? "")
  const effort = useAppStore((state) => state.chats[chatId]?.effort)
  const isFast = useAppStore((state) => state.chats[chatId]?.fastMode === true)
  const setModel = useCallback((id: string) => useAppStore.getState().setChatModel(chatId, id), [chatId])
  const setEffort = useCallback(
    (level: EffortLevel | null) => useAppStore.getState().setChatEffort(chatId, level),
    [chatId],
  )
  const fastMode = useMemo(
    () => ({ isOn: isFast, onChange: (isOn: boolean) => useAppStore.getState().setChatFastMode(chatId, isOn) }),
    [chatId, isFast],
  )
  return (
    <>
      <ModelPicker value={model} onChange={setModel} />
      <PersonalModelMenu chatId={chatId} />
      <EffortPicker model={model} value={effort} onChange={setEffort} fastMode={fastMode} />
    </>
  )
}
