import { useEffect, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { LearnedSkill } from "../../../common/records/personalModel.ts"
import { cx, RenameBox, SectionLabel, Toggle } from "../../kit/index.ts"
import { askPersonalModel, type PersonalModelTarget, warn } from "./askPersonalModel.ts"

const MAX_NAME_CHARS = 120

/** What a model can do by now. Draws nothing for one that has learned no skill. */
export function SkillList({ target }: { target: PersonalModelTarget }) {
  const [skills, setSkills] = useState<readonly LearnedSkill[]>([])
  const [renamedId, setRenamedId] = useState("")

  useEffect(() => {
    let isOpen = true
    void askPersonalModel<{ skills: readonly LearnedSkill[] }>(target, "vrelSkills").then((answer) => {
      if (isOpen && answer.ok) setSkills(answer.data.skills)
    })
    return () => {
      isOpen = false
    }
  }, [target])

  const change = async (skill: LearnedSkill, changes: Partial<Pick<LearnedSkill, "name" | "enabled">>) => {
    const answer = await askPersonalModel<LearnedSkill>(target, "vrelPatchSkill", [skill.id, changes])
    if (answer.ok) setSkills((list) => list.map((one) => (one.id === skill.id ? answer.data : one)))
    else warn(answer.error)
  }
  const rename = (skill: LearnedSkill, typed: string | null) => {
    setRenamedId("")
    const name = typed?.trim().slice(0, MAX_NAME_CHARS)
    if (name && name !== skill.name) void change(skill, { name })
  }

  if (skills.length === 0) return null
  return (
    <>
      <SectionLabel>Skills it has learned</SectionLabel>
      <ul className="skills">
        {skills.map((skill) => (
          <li key={skill.id}>
            <div>
              {renamedId === skill.id ? (
                <RenameBox value={skill.name} label="Name of the skill" onDone={(name) => rename(skill, name)} />
              ) : (
                <button
                  type="button"
                  className={cx("cut", { off: !skill.enabled })}
                  onClick={() => setRenamedId(skill.id)}
                >
                  {skill.name}
                </button>
              )}
              <small>{originOf(skill)}</small>
            </div>
            <Toggle
              title={`Keep learning ${skill.name}`}
              checked={skill.enabled}
              onChange={(enabled) => void change(skill, { enabled })}
            />
          </li>
        ))}
      </ul>
      <p className="faint">
        Turning a skill off leaves it out of the next improvement — it takes effect after tonight's improvement (or
        Improve now), not instantly.
      </p>
    </>
  )
}

function originOf({ member_count, sample_titles }: LearnedSkill): string {
  const [example] = sample_titles
  return `From ${countOf(member_count, "thing")} you shared${example ? ` · e.g. ${example}` : ""}`
}
