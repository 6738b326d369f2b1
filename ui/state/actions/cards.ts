import type { HostResult } from "../../../common/records/account.ts"
import type { MessageSegment, SegmentKind, SegmentOf } from "../../../common/records/chat.ts"
import { changeEverySegment, changeSegments, withDecision, withTask, withToolDecision } from "../cardChanges.ts"
import { changeChat } from "../changes.ts"
import { decide, planApprovalResolvers, taskApprovalResolvers, toolApprovalResolvers } from "../decisions.ts"
import { checkDesktopSetup, desktopSetupFollowUp } from "../desktopSetup.ts"
import { inheritedPermission } from "../forkChat.ts"
import { saveSignIn, signInFollowUp } from "../signInCard.ts"
import type { Slice } from "../slice.ts"
import { awaitedBy } from "../waitingSteps.ts"

/** What the user answers on the cards of the transcript. */
export interface CardActions {
  answerQuestion: (chatId: string, messageId: string, segmentIndex: number, answer: string) => void
  dismissTaskSuggestion: (chatId: string, messageId: string, taskId: string) => void
  /** Answers the new chat's id, or "". */
  startTaskSuggestion: (chatId: string, messageId: string, taskId: string) => string
  finishDesktopSetup: (chatId: string, messageId: string, segmentIndex: number) => Promise<void>
  resolvePlanApproval: (token: string, approved: boolean, feedback?: string) => void
  resolveTaskApproval: (token: string, approved: boolean) => void
  resolveToolApproval: (token: string, approved: boolean) => void
  /** Null skips the card. The password goes to the host alone. */
  submitSignIn: (
    chatId: string,
    messageId: string,
    segmentIndex: number,
    answer: { readonly username: string; readonly password: string } | null,
  ) => Promise<HostResult>
}

export const cardActions: Slice<CardActions> = (set, get) => {
  function openCard<Kind extends SegmentKind>(chatId: string, messageId: string, index: number, kind: Kind) {
    const segment = get().chats[chatId]?.messages.find(({ id }) => id === messageId)?.segments[index]
    return segment?.kind === kind && awaitedBy(segment) ? (segment as SegmentOf<Kind>) : undefined
  }

  const change = (
    chatId: string,
    messageId: string,
    edit: (segment: MessageSegment, index: number) => MessageSegment,
  ) => set((state) => changeChat(state, chatId, (chat) => changeSegments(chat, messageId, edit)))

  /** Marks every card of the token, in whichever chat it stands. */
  const mark = (edit: (segment: MessageSegment) => MessageSegment) =>
    set(({ chats }) => ({ chats: changeEverySegment(chats, edit) }))

  return {
    answerQuestion(chatId, messageId, segmentIndex, answer) {
      const answered = answer.trim()
      if (!answered || get().streaming[chatId] || !openCard(chatId, messageId, segmentIndex, "question")) return
      change(chatId, messageId, (segment, index) =>
        index === segmentIndex && segment.kind === "question" ? { ...segment, answered } : segment,
      )
      get().sendMessage(answered, chatId)
    },

    dismissTaskSuggestion: (chatId, messageId, taskId) =>
      change(chatId, messageId, (segment) => withTask(segment, taskId, { status: "dismissed" })),

    startTaskSuggestion(chatId, messageId, taskId) {
      const source = get().chats[chatId]
      const task = source?.messages
        .find(({ id }) => id === messageId)
        ?.segments.flatMap((segment) => (segment.kind === "tasks" ? segment.tasks : []))
        .find(({ id }) => id === taskId)
      if (!source || task?.status !== "pending") return ""
      const spawnedChatId = get().createChat(source.projectId, { title: task.title, model: source.model })
      const { folder, engine, claudeModel, claudeEffort, effort } = source
      set((state) =>
        changeChat(state, spawnedChatId, {
          folder,
          engine,
          claudeModel,
          claudeEffort,
          effort,
          ...inheritedPermission(source),
          titleSetByUser: true,
        }),
      )
      change(chatId, messageId, (segment) => withTask(segment, taskId, { status: "started", spawnedChatId }))
      get().sendMessage(task.prompt, spawnedChatId)
      return spawnedChatId
    },

    async finishDesktopSetup(chatId, messageId, segmentIndex) {
      const isOpen = () => openCard(chatId, messageId, segmentIndex, "desktopsetup") !== undefined
      if (!isOpen()) return
      const followUp = desktopSetupFollowUp(await checkDesktopSetup())
      if (!isOpen()) return
      change(chatId, messageId, (segment, index) =>
        index === segmentIndex && segment.kind === "desktopsetup" ? { ...segment, done: true } : segment,
      )
      get().sendMessage(followUp, chatId)
    },

    resolvePlanApproval(token, approved, feedback) {
      mark((segment) => withDecision(segment, "approval", token, approved))
      decide(planApprovalResolvers, token, feedback === undefined ? { approved } : { approved, feedback })
    },

    resolveTaskApproval(token, approved) {
      mark((segment) => withDecision(segment, "task_approval", token, approved))
      decide(taskApprovalResolvers, token, { approved })
    },

    resolveToolApproval(token, approved) {
      mark((segment) => withToolDecision(segment, token, approved))
      decide(toolApprovalResolvers, token, approved)
    },

    async submitSignIn(chatId, messageId, segmentIndex, answer) {
      const signIn = () => openCard(chatId, messageId, segmentIndex, "signin")
      const card = signIn()
      if (!card) return { ok: false, error: "That card is already done." }
      const saved = answer?.password ? await saveSignIn(card.request, answer) : null
      if (saved && !saved.ok) return saved
      if (!signIn()) return { ok: true }
      change(chatId, messageId, (segment, index) =>
        index === segmentIndex && segment.kind === "signin"
          ? { ...segment, ...(saved ? { saved: true } : { skipped: true }) }
          : segment,
      )
      get().sendMessage(signInFollowUp(card.request.service, saved, Boolean(answer?.username)), chatId)
      return { ok: true }
    },
  }
}
