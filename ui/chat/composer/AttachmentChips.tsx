import { Folder, X } from "lucide-react"
import { memo, type ReactNode } from "react"
import { countOf } from "../../../common/countOf.ts"
import { MEDIA_IPC_MAX_BYTES } from "../../../common/fileKinds.ts"
import type { Mention } from "../../../common/records/chat.ts"
import { isTooLargeToHear } from "../../engine/attachments/sound.ts"
import { formatFileSize } from "../../kit/display/fileSize.ts"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { FileTypeIcon } from "../../kit/icons/FileTypeIcon.tsx"
import { cx, NamedIcon, Spinner } from "../../kit/index.ts"
import { connectorChipStyle } from "../../models/connectors.ts"
import { useAppStore } from "../../state/store.ts"
import { removeAttachment, removeMention, type UnsentAttachment, useUnsentParts } from "./unsentParts.ts"

/** The files, mentions and the playbook that go with the next message. */
export const AttachmentChips = memo(function AttachmentChips({ chatId }: { chatId: string }) {
  const { attachments, mentions } = useUnsentParts(chatId)
  const playbookId = useAppStore((state) => state.chats[chatId]?.playbookId)
  const playbook = useAppStore((state) => state.playbooks.find(({ id }) => id === playbookId))
  const attachPlaybook = useAppStore((state) => state.attachPlaybook)
  if (attachments.length + mentions.length === 0 && !playbookId) return null
  return (
    <ul className="chips">
      {playbookId && (
        <Chip
          className="mention"
          icon={<NamedIcon name={playbook?.icon} size={14} />}
          name={playbook?.name ?? playbookId}
          onRemove={() => attachPlaybook(null, chatId)}
        />
      )}
      {attachments.map((attachment) => (
        <Chip
          key={attachment.id}
          className={cx("file-chip", attachment.unreadable && "bad")}
          icon={<AttachmentIcon attachment={attachment} />}
          name={attachment.name}
          note={noteOn(attachment)}
          onRemove={() => removeAttachment(chatId, attachment.id)}
        />
      ))}
      {mentions.map((mention) => (
        <MentionChip
          key={`${mention.kind}:${mention.ref}`}
          mention={mention}
          onRemove={() => removeMention(chatId, mention)}
        />
      ))}
    </ul>
  )
})

/** Tells those who do not see the chips. It has no role, as a status is read even while it is empty. */
export function SpokenAttachments({ chatId }: { chatId: string }) {
  const { length } = useUnsentParts(chatId).attachments
  return (
    <p className="unseen" aria-live="polite" aria-atomic="true">
      {length > 0 && `${countOf(length, "file")} attached`}
    </p>
  )
}

function noteOn(attachment: UnsentAttachment): string {
  if (!attachment.unreadable) return formatFileSize(attachment.bytes)
  const isTooLarge = isTooLargeToHear(attachment)
  return isTooLarge ? `larger than ${formatFileSize(MEDIA_IPC_MAX_BYTES)}` : "could not be read"
}

function AttachmentIcon({ attachment: { preparing, dataUrl, name } }: { attachment: UnsentAttachment }) {
  if (preparing) return <Spinner />
  return dataUrl ? <img src={dataUrl} alt="" /> : <FileTypeIcon name={name} />
}

function MentionChip({ mention: { kind, ref, label }, onRemove }: { mention: Mention; onRemove: () => void }) {
  const isApp = kind === "app"
  return (
    <Chip
      className="mention"
      style={isApp ? connectorChipStyle(ref) : undefined}
      icon={isApp ? <AppIcon id={ref} name={label} size={14} /> : <Folder className="i i14" />}
      name={label}
      title={isApp ? undefined : ref}
      onRemove={onRemove}
    />
  )
}

interface ChipProps {
  className: string
  style?: ReturnType<typeof connectorChipStyle> | undefined
  icon: ReactNode
  name: string
  note?: string
  title?: string | undefined
  onRemove: () => void
}

function Chip({ className, style, icon, name, note, title = name, onRemove }: ChipProps) {
  return (
    <li className={className} style={style} title={title}>
      {icon}
      <span className="cut">{name}</span>
      {note && <small>{note}</small>}
      <button type="button" title="Remove" aria-label={`Remove ${name}`} onClick={onRemove}>
        <X className="i i12" />
      </button>
    </li>
  )
}
