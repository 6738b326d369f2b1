import type { AppRecord, AppRecords, DocumentApp } from "../records/apps.ts"
import { get, path, post, put, query, remove } from "./request.ts"

/** The part of a Library document that lives on the server: its records, its model and its schedule. */
export const apps = {
  appProvision: (body?: object) => post<DocumentApp>("/v1/apps", body ?? {}),
  appForDoc: (docId: string) => get<DocumentApp>(path`/v1/apps/by-doc/${docId}`),
  appGet: (appId: string) => get<DocumentApp>(path`/v1/apps/${appId}`),
  appDelete: (appId: string) => remove(path`/v1/apps/${appId}`),
  appListData: (appId: string, collection: string, limit?: number, offset?: number) =>
    get<AppRecords>(path`/v1/apps/${appId}/data/${collection}` + query({ limit, offset })),
  appGetRecord: (appId: string, collection: string, key: string) =>
    get<AppRecord>(path`/v1/apps/${appId}/data/${collection}/${key}`),
  appPutRecord: (appId: string, collection: string, key: string, value: unknown) =>
    put<AppRecord>(path`/v1/apps/${appId}/data/${collection}`, { key, value }),
  appDeleteRecord: (appId: string, collection: string, key: string) =>
    remove(path`/v1/apps/${appId}/data/${collection}/${key}`),
  appAi: (appId: string, prompt: string, input?: string) =>
    post<{ readonly text: string }>(path`/v1/apps/${appId}/ai`, { prompt, input: input ?? "" }),
  appAction: (appId: string, connector: string, tool: string, args?: object) =>
    post(path`/v1/apps/${appId}/action`, { connector, tool, arguments: args ?? {} }),
  appSetHandler: (appId: string, body?: object) => put<DocumentApp>(path`/v1/apps/${appId}/handler`, body ?? {}),
  appClearHandler: (appId: string) => remove(path`/v1/apps/${appId}/handler`),
}
