import { BookOpen, Settings2, Sparkles } from "lucide-react"
import { useCallback, useEffect, useMemo, useRef, useState } from "react"
import type { ModelInfo } from "../../../common/records/models.ts"
import { Button, MenuItem } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { askPersonalModel, type PersonalModelTarget, warn } from "./askPersonalModel.ts"
import { PersonalModelImprovementCard } from "./PersonalModelImprovementCard.tsx"
import { nextImprovementText, personalModelLearningSummary, reportText } from "./personalModelTexts.ts"
import { SkillList } from "./SkillList.tsx"
import { addPersonalModelMaterial, TEACHING_FILES } from "./teachingMaterial.ts"

/** What a model has learned, and how to teach it more. */
export function PersonalModelPanel({ row, onClose }: { row: ModelInfo; onClose: () => void }) {
  const record = useAppStore((state) => state.vrel[row.id])
  const family = row.vrelFamily ?? "vrel-1"
  const modelId = record?.id ?? row.vrelDbId
  const target = useMemo(() => ({ family, modelId }), [family, modelId])
  /** Goes up when an improvement ends, which may have brought new skills. */
  const [improvements, setImprovements] = useState(0)
  const onSettled = useCallback(() => setImprovements((count) => count + 1), [])
  const fileInput = useRef<HTMLInputElement>(null)
  const [isBusy, setIsBusy] = useState(false)

  useEffect(() => void makeSureOf({ family, modelId }), [family, modelId])

  const busyWith = async (work: Promise<void>) => {
    setIsBusy(true)
    await work
    setIsBusy(false)
  }

  if (!record) return <p className="menu-empty">Checking on your model…</p>
  return (
    <div className="personal-model">
      <SleepReport family={family} />
      <PersonalModelImprovementCard {...target} compact onSettled={onSettled} />
      <div className="summary">
        <b>{record.name}</b>
        <p>{personalModelLearningSummary(record)}</p>
        {record.last_sleep_error && <small>Last improvement: {record.last_sleep_error}</small>}
      </div>
      <MenuItem
        icon={<Settings2 className="i" />}
        hint="Memory → Models"
        onClick={() => {
          onClose()
          useAppStore.getState().openVrelSettings(modelId ?? "new")
        }}
      >
        All model settings
      </MenuItem>
      <SkillList key={improvements} target={target} />
      <input
        ref={fileInput}
        type="file"
        hidden
        multiple
        accept={TEACHING_FILES}
        onChange={({ currentTarget: input }) => {
          const files = [...(input.files ?? [])]
          input.value = ""
          void busyWith(addPersonalModelMaterial(files, target))
        }}
      />
      <MenuItem
        icon={<BookOpen className="i" />}
        hint="PDF, Word, text"
        disabled={isBusy}
        onClick={() => fileInput.current?.click()}
      >
        Teach it something…
      </MenuItem>
      <MenuItem
        icon={<Sparkles className="i" />}
        disabled={isBusy || record.improving_now}
        onClick={() => void busyWith(improvePersonalModelNow(target))}
      >
        {record.improving_now ? "Improving now…" : "Improve now"}
      </MenuItem>
    </div>
  )
}

/** A family that was never used has no model on the server until somebody asks for it. */
async function makeSureOf(target: PersonalModelTarget): Promise<void> {
  if (!target.modelId) {
    const answer = await askPersonalModel(target, "vrelGetModel")
    if (!answer.ok) return warn(answer.error)
  }
  await useAppStore.getState().refreshVrel()
}

async function improvePersonalModelNow(target: PersonalModelTarget): Promise<void> {
  const answer = await askPersonalModel(target, "vrelImproveNow")
  if (!answer.ok) return warn(answer.error || "Could not start an improvement right now.")
  const { pushToast, refreshVrel } = useAppStore.getState()
  pushToast({
    kind: "success",
    text: "Improvement started — this takes a little while. It keeps working while you do.",
  })
  await refreshVrel()
}

function SleepReport({ family }: { family: string }) {
  const report = useAppStore((state) => state.vrelReports[family])
  const seenId = useAppStore((state) => state.settings.vrelSeenReports?.[family])
  if (!report || report.job_id === seenId) return null
  return (
    <section className="card">
      <b>While you slept</b>
      <p>{reportText(report)}</p>
      {report.items.length > 0 && <small>{report.items.map(({ title }) => title || "Untitled").join(" · ")}</small>}
      <footer className="ends">
        <small>
          {report.next_sleep_at && `Next improvement: ${nextImprovementText(report.next_sleep_at, Date.now())}`}
        </small>
        <Button variant="ghost" size="sm" onClick={() => useAppStore.getState().markVrelReportSeen(family)}>
          Dismiss
        </Button>
      </footer>
    </section>
  )
}
