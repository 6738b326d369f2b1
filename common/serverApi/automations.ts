import { fullQuery, get, patch, path, post, query, remove } from "./request.ts"

export const automations = {
  listRoutines: () => get("/v1/automations"),
  getRoutine: (id: string) => get(path`/v1/automations/${id}`),
  createRoutine: (body?: object) => post("/v1/automations", body ?? {}),
  updateRoutine: (id: string, change?: object) => patch(path`/v1/automations/${id}`, change ?? {}),
  deleteRoutine: (id: string) => remove(path`/v1/automations/${id}`),
  runRoutine: (id: string, input?: string | null) =>
    post(path`/v1/automations/${id}/run`, input === undefined || input === null ? undefined : { input }),
  pauseRoutine: (id: string) => post(path`/v1/automations/${id}/pause`),
  resumeRoutine: (id: string) => post(path`/v1/automations/${id}/resume`),
  /** `active`: those that are not finished will do. */
  routineRuns: (id: string, active?: boolean) => get(path`/v1/automations/${id}/runs` + query({ active })),
  clearRoutineRuns: (id: string) => remove(path`/v1/automations/${id}/runs`),
  deleteRun: (runId: string) => remove(path`/v1/automations/runs/${runId}`),
  routineRunFiles: (runId: string) => get(path`/v1/automations/runs/${runId}/files`),
  routineRunTranscript: (runId: string) => get(path`/v1/automations/runs/${runId}/transcript`),
  runProgress: (runId: string) => get(path`/v1/automations/runs/${runId}/progress`),
  steerRun: (runId: string, note: string) => post(path`/v1/automations/runs/${runId}/steer`, { note }),
  controlRun: (runId: string, action: "stop" | "pause" | "resume") =>
    post(path`/v1/automations/runs/${runId}/control` + fullQuery({ action })),
  decideRun: (runId: string, approve: boolean, note?: string | null) =>
    post(path`/v1/automations/runs/${runId}/decision`, { approve, note: note ?? null }),
  listAutomationDocs: () => get("/v1/automations/documents"),
  getAutomationDoc: (id: string) => get(path`/v1/automations/documents/${id}`),
  createAutomationDoc: (body?: object) => post("/v1/automations/documents", body ?? {}),
  updateAutomationDoc: (id: string, change?: object) => patch(path`/v1/automations/documents/${id}`, change ?? {}),
  deleteAutomationDoc: (id: string) => remove(path`/v1/automations/documents/${id}`),
}
