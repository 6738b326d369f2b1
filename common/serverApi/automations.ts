import type { CloudRunProgress, StoredCloudRoutine, WorkflowRun } from "../records/automation.ts"
import type { AgentDocument, FullAgentDocument } from "../records/cloudDocuments.ts"
import { fullQuery, get, patch, path, post, query, remove } from "./request.ts"

export const automations = {
  listRoutines: () => get<{ readonly routines: readonly StoredCloudRoutine[] }>("/v1/automations"),
  getRoutine: (id: string) => get<StoredCloudRoutine>(path`/v1/automations/${id}`),
  createRoutine: (body?: object) => post<StoredCloudRoutine>("/v1/automations", body ?? {}),
  updateRoutine: (id: string, change?: object) => patch<StoredCloudRoutine>(path`/v1/automations/${id}`, change ?? {}),
  deleteRoutine: (id: string) => remove(path`/v1/automations/${id}`),
  runRoutine: (id: string, input?: string | null) =>
    post<WorkflowRun>(path`/v1/automations/${id}/run`, input === undefined || input === null ? undefined : { input }),
  pauseRoutine: (id: string) => post<StoredCloudRoutine>(path`/v1/automations/${id}/pause`),
  resumeRoutine: (id: string) => post<StoredCloudRoutine>(path`/v1/automations/${id}/resume`),
  /** `active`: those that are not finished will do. */
  routineRuns: (id: string, active?: boolean) =>
    get<{ readonly runs: readonly WorkflowRun[] }>(path`/v1/automations/${id}/runs` + query({ active })),
  clearRoutineRuns: (id: string) => remove(path`/v1/automations/${id}/runs`),
  deleteRun: (runId: string) => remove(path`/v1/automations/runs/${runId}`),
  routineRunFiles: (runId: string) => get(path`/v1/automations/runs/${runId}/files`),
  routineRunTranscript: (runId: string) => get(path`/v1/automations/runs/${runId}/transcript`),
  runProgress: (runId: string) => get<CloudRunProgress>(path`/v1/automations/runs/${runId}/progress`),
  steerRun: (runId: string, note: string) =>
    post<CloudRunProgress>(path`/v1/automations/runs/${runId}/steer`, { note }),
  controlRun: (runId: string, action: "stop" | "pause" | "resume") =>
    post<CloudRunProgress>(path`/v1/automations/runs/${runId}/control` + fullQuery({ action })),
  decideRun: (runId: string, approve: boolean, note?: string | null) =>
    post<CloudRunProgress>(path`/v1/automations/runs/${runId}/decision`, { approve, note: note ?? null }),
  listAutomationDocs: () => get<{ readonly documents: readonly AgentDocument[] }>("/v1/automations/documents"),
  getAutomationDoc: (id: string) => get<FullAgentDocument>(path`/v1/automations/documents/${id}`),
  createAutomationDoc: (body?: object) => post<FullAgentDocument>("/v1/automations/documents", body ?? {}),
  updateAutomationDoc: (id: string, change?: object) =>
    patch<FullAgentDocument>(path`/v1/automations/documents/${id}`, change ?? {}),
  deleteAutomationDoc: (id: string) => remove(path`/v1/automations/documents/${id}`),
}
