import { isRecord } from "../../../common/json.ts"
import { workingModel } from "../../../common/models/ownModels.ts"
import type { EffortLevel } from "../../../common/records/models.ts"

export type ChainMode = "high" | "max"
export type ChainRole = "research" | "verify" | "judge"

export interface RoundConfig {
  readonly model: string
  readonly effort: EffortLevel
  readonly plugins?: readonly Record<string, unknown>[]
}

export interface ChainConfig extends Readonly<Record<ChainRole, RoundConfig>> {
  readonly rounds: 1 | 2 | 3
}

/** Each round has another model, and the second is of another maker, so that it does not share the first one's errors. */
const DEEP_DIVE_MODEL_SLUGS = {
  research: workingModel.slug,
  verify: "openai/gpt-5.5",
  judge: "anthropic/claude-opus-4.8",
  single: "anthropic/claude-opus-5",
}

export function deepDiveModels(mode: ChainMode): ChainConfig {
  const { research, verify, judge, single } = DEEP_DIVE_MODEL_SLUGS
  if (mode === "high") {
    return {
      research: { model: single, effort: "xhigh" },
      verify: { model: verify, effort: "medium" },
      judge: { model: single, effort: "medium" },
      rounds: 1,
    }
  }
  return {
    research: { model: research, effort: "medium" },
    verify: { model: verify, effort: "medium" },
    judge: { model: judge, effort: "medium" },
    rounds: 3,
  }
}

/** Lays the settings that a chat may carry over the mode's own. */
export function mergeChainConfig(
  defaults: ChainConfig,
  given: unknown,
  resolveModel: (model: string) => string | undefined,
): ChainConfig {
  if (!isRecord(given)) return defaults
  const roundOf = (role: ChainRole): RoundConfig => {
    const round = given[role]
    if (!isRecord(round)) return defaults[role]
    const { model, effort, plugins } = round
    return {
      model: (typeof model === "string" && resolveModel(model)) || defaults[role].model,
      effort: typeof effort === "string" ? (effort as EffortLevel) : defaults[role].effort, // the host drops others
      ...(Array.isArray(plugins) ? { plugins } : {}),
    }
  }
  const { rounds } = given
  return {
    research: roundOf("research"),
    verify: roundOf("verify"),
    judge: roundOf("judge"),
    rounds: rounds === 1 || rounds === 2 || rounds === 3 ? rounds : defaults.rounds,
  }
}
