import { Fragment, memo, useContext, useMemo, useRef } from "react"
import type { ChatMessage, SegmentOf } from "../../../common/records/chat.ts"
import { AppGlyph } from "../../kit/brand/AppGlyph.tsx"
import { workingFolder } from "../../state/folders.ts"
import { isFromElsewhere } from "../../state/messageAuthor.ts"
import { useAppStore } from "../../state/store.ts"
import { isGrowingInOtherWindow } from "../../state/turnDrivers.ts"
import { type CardKind, type CardProps, cards } from "../cards/index.ts"
import { MadeAt } from "../cards/UnansweredRequest.tsx"
import { useCardEnabled } from "../cards/useCardEnabled.ts"
import { MarkdownView } from "../markdown/MarkdownView.tsx"
import { PictureFolder } from "../markdown/pictureFolder.ts"
import { BreakOff } from "./BreakOff.tsx"
import { groupSegments } from "./groupSegments.ts"
import { MessageActions } from "./MessageActions.tsx"
import { nestSteps } from "./nestSteps.ts"
import { partBreakOff } from "./partBreakOff.ts"
import { RoutedModel } from "./RoutedModel.tsx"
import { shownText } from "./shownText.ts"
import { WorkGroup } from "./WorkGroup.tsx"

export function AssistantMessage(props: { chatId: string; message: ChatMessage }) {
  const { chatId, message } = props
  const isElsewhere = useAppStore(({ chats }) => isFromElsewhere(chats[chatId] ?? {}, message))
  const folder = useAppStore((state) => (isElsewhere ? "" : workingFolder(state, chatId)))
  return (
    <MadeAt value={isElsewhere ? "elsewhere" : isGrowingInOtherWindow(message) ? "otherWindow" : "here"}>
      <PictureFolder value={folder}>
        <Answer {...props} />
      </PictureFolder>
    </MadeAt>
  )
}

function Answer({ chatId, message }: { chatId: string; message: ChatMessage }) {
  const { segments, streaming = false } = message
  const showThinking = useAppStore((state) => state.settings.showThinking)
  const canDecide = useCardEnabled(chatId, message, "tools")
  const tools = useSameList(segments.filter((segment) => segment.kind === "tools"))
  const nodes = useMemo(() => nestSteps(tools), [tools])
  const blocks = groupSegments(segments, showThinking)
  const isLast = (index: number) => index === segments.length - 1
  return (
    <article className="turn" aria-label="Answer">
      <RoutedModel message={message} />
      {blocks.map((block, position) => {
        const isLastBlock = position === blocks.length - 1
        if (block.kind === "work") {
          return (
            <WorkGroup
              key={`${block.index} work`}
              segments={block.segments}
              nodesOf={(segment) => nodes.get(segment) ?? []}
              live={streaming && isLastBlock}
              canDecide={canDecide}
            />
          )
        }
        const { segment, index } = block
        if (segment.kind === "context") return null
        const key = `${index} ${segment.kind}`
        if (segment.kind === "text" && message.failed && isLast(index)) {
          const { written, reason } = partBreakOff(segment.text)
          return (
            <Fragment key={key}>
              <TextSegment segment={{ kind: "text", text: written }} isLast streaming={false} />
              {reason && <BreakOff chatId={chatId} messageId={message.id} reason={reason} />}
            </Fragment>
          )
        }
        return segment.kind === "text" ? (
          <TextSegment key={key} segment={segment} isLast={isLast(index)} streaming={streaming && isLastBlock} />
        ) : (
          <Card key={key} chatId={chatId} message={message} index={index} segment={segment} />
        )
      })}
      {!streaming && blocks.length === 0 && <NoAnswer chatId={chatId} messageId={message.id} />}
      {streaming ? (
        <div className="now">
          <AppGlyph size={26} className="pmr-glyph-glow" pulse />
        </div>
      ) : (
        <MessageActions chatId={chatId} message={message} />
      )}
    </article>
  )
}

/** Not for an answer that the application has sent back to the model: the next one stands for it. */
function NoAnswer({ chatId, messageId }: { chatId: string; messageId: string }) {
  const isSentBack = useAppStore(({ chats }) => {
    const messages = chats[chatId]?.messages ?? []
    return messages[messages.findLastIndex(({ id }) => id === messageId) + 1]?.protocol
  })
  const isElsewhere = useContext(MadeAt) === "elsewhere"
  if (isSentBack) return null
  return <p className="building">{isElsewhere ? "No answer yet." : "Stopped before an answer was written."}</p>
}

interface TextSegmentProps {
  segment: SegmentOf<"text">
  isLast: boolean
  streaming: boolean
}

const TextSegment = memo(function TextSegment({ segment, isLast, streaming }: TextSegmentProps) {
  const { text, buildsArtifact } = shownText(segment, isLast, streaming)
  return (
    <>
      {text.trim() && <MarkdownView text={text} streaming={streaming} />}
      {buildsArtifact && <p className="building">Building an artifact…</p>}
    </>
  )
})

function Card(props: Omit<CardProps<CardKind>, "enabled">) {
  const { chatId, message, segment } = props
  const enabled = useCardEnabled(chatId, message, segment.kind)
  // The registry gives each kind the component for its own segments, which an index by a union cannot say.
  const View = cards[segment.kind] as React.ComponentType<CardProps<CardKind>> | undefined
  return View && <View {...props} enabled={enabled} />
}

/** The same list again while its elements are the same. */
function useSameList<Element>(list: readonly Element[]): readonly Element[] {
  const kept = useRef(list)
  const isSame = kept.current.length === list.length && kept.current.every((element, index) => element === list[index])
  if (!isSame) kept.current = list
  return kept.current
}
