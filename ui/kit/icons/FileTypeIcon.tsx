import "./icons.css"
import type { CSSProperties } from "react"
import { isMediaFileName, isVideoFileName } from "../../../common/fileKinds.ts"
import type { DocKind } from "../../../common/records/library.ts"
import {
  docKindBadge,
  FILE_BADGES,
  fileBadgeKind,
  MEDIA_BADGE_COLORS,
  UNKNOWN_FILE_BADGE,
} from "../display/fileBadges.ts"

interface FileTypeIconProps {
  name?: string
  kind?: DocKind
  size?: number
}

/** A file by its name, or a Library document by its kind. */
export function FileTypeIcon({ name, kind, size = 14 }: FileTypeIconProps) {
  if (isMediaFileName(name)) return <MediaFileGlyph kind={isVideoFileName(name) ? "video" : "audio"} size={size} />
  const badgeKind = docKindBadge(kind) ?? (name ? fileBadgeKind(name) : undefined)
  const { label, color } = badgeKind ? FILE_BADGES[badgeKind] : UNKNOWN_FILE_BADGE
  return (
    <svg {...drawing(size, color)} aria-hidden="true">
      <path d="M3 1.5h12L22 8.5V27a1.5 1.5 0 0 1-1.5 1.5h-17A1.5 1.5 0 0 1 2 27V2.5a1 1 0 0 1 1-1Z" />
      <path d="M15 1.5V7a1.5 1.5 0 0 0 1.5 1.5H22" />
      <text x="12" y="23.5" fontSize={label.length > 3 ? 7.5 : 9}>
        {label}
      </text>
    </svg>
  )
}

function MediaFileGlyph({ kind, size = 14 }: { kind: "audio" | "video"; size?: number }) {
  return (
    <svg {...drawing(size, MEDIA_BADGE_COLORS[kind])} aria-hidden="true">
      <rect x="2" y="3" width="20" height="24" rx="4" />
      {kind === "audio" ? (
        <path d="M7 13v4M10.3 10v10M13.7 7.5v15M17 12v6" strokeLinecap="round" strokeWidth={2} />
      ) : (
        <path className="solid" d="M9.5 10.5v9l7-4.5Z" strokeLinejoin="round" />
      )}
    </svg>
  )
}

function drawing(size: number, color: string) {
  const style: CSSProperties & Record<"--c", string> = { "--c": color }
  return { className: "file", width: size, height: size * 1.25, viewBox: "0 0 24 30", style }
}
