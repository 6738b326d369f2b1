import type {
  ImprovementReport,
  LearnedItem,
  PersonalModelRecord,
  PersonalModelStatus,
} from "../records/personalModel.ts"
import { fullQuery, get, patch, path, post, query, remove, type ServerRequest, underTeam } from "./request.ts"

type Text = string | null | undefined

/** Which model is meant: the account's or a team's; an instance by its id, or else a family. */
type Target = readonly [orgId?: Text, family?: Text, modelId?: Text]

const defaultFamily = "vrel-1"

const targetQuery = ([, family, modelId]: Target) =>
  modelId ? { model_id: modelId } : family && family !== defaultFamily ? { family } : {}

const at = <Answer>(target: Target, request: ServerRequest<Answer>): ServerRequest<Answer> =>
  underTeam({ ...request, path: request.path + fullQuery(targetQuery(target)) }, target[0])

export const personalModel = {
  vrelGetModel: (...target: Target) => at(target, get<PersonalModelStatus>("/v1/vrel/model")),
  vrelPatchModel: (change?: object, ...target: Target) => at(target, patch("/v1/vrel/model", change ?? {})),
  vrelAddCorpus: (body?: object, ...target: Target) => at(target, post("/v1/vrel/corpus", body ?? {})),
  vrelListCorpus: (...target: Target) => at(target, get<readonly LearnedItem[]>("/v1/vrel/corpus")),
  vrelDeleteCorpus: (id: string, ...target: Target) => at(target, remove(path`/v1/vrel/corpus/${id}`)),
  vrelRenameCorpus: (id: string, title: string, ...target: Target) =>
    at(target, patch(path`/v1/vrel/corpus/${id}`, { title })),
  vrelImproveNow: (...target: Target) => at(target, post("/v1/vrel/improve-now")),
  vrelForget: (...target: Target) => at(target, post("/v1/vrel/forget")),
  vrelJobs: (orgId?: Text, family?: Text, modelId?: Text, limit?: number) =>
    underTeam(get(`/v1/vrel/jobs${query({ ...targetQuery([orgId, family, modelId]), limit })}`), orgId),
  vrelSkills: (...target: Target) => at(target, get("/v1/vrel/skills")),
  vrelPatchSkill: (id: string, change?: object, ...target: Target) =>
    at(target, patch(path`/v1/vrel/skills/${id}`, change ?? {})),
  vrelShareSkill: (id: string, targetModelId: string, ...target: Target) =>
    at(target, post(path`/v1/vrel/skills/${id}/share`, { target_model_id: targetModelId })),
  vrelListRules: (...target: Target) => at(target, get("/v1/vrel/rules")),
  vrelCreateRule: (body?: object, ...target: Target) => at(target, post("/v1/vrel/rules", body ?? {})),
  vrelSuggestRule: (body?: object, ...target: Target) => at(target, post("/v1/vrel/rules/suggest", body ?? {})),
  vrelDeleteRule: (id: string, ...target: Target) => at(target, remove(path`/v1/vrel/rules/${id}`)),
  vrelRetryRule: (id: string, ...target: Target) => at(target, post(path`/v1/vrel/rules/${id}/retry`)),
  vrelCancelImprovement: (...target: Target) => at(target, post("/v1/vrel/cancel-improvement")),
  vrelSleepReport: (...target: Target) => at(target, get<ImprovementReport | null>("/v1/vrel/sleep-report")),
  vrelVersions: (...target: Target) => at(target, get("/v1/vrel/versions")),
  vrelRollback: (version: unknown, ...target: Target) => at(target, post("/v1/vrel/rollback", { version })),
  vrelHistory: (...target: Target) => at(target, get("/v1/vrel/history")),
  vrelListModels: (orgId?: Text) => underTeam(get<readonly PersonalModelRecord[]>("/v1/vrel/models"), orgId),
  vrelCreateModel: (body?: object, orgId?: Text) => underTeam(post("/v1/vrel/models", body ?? {}), orgId),
  vrelRenameModel: (id: string, name: string, orgId?: Text) =>
    underTeam(patch(path`/v1/vrel/models/${id}`, { name }), orgId),
  vrelDeleteModel: (id: string, orgId?: Text) => underTeam(remove(path`/v1/vrel/models/${id}`), orgId),
}
