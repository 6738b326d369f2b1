import type { HostResult } from "../records/account.ts"
import type { KeyImport, ProviderGroup, ProviderModel, SavedKeyGroupListing } from "../records/credentials.ts"
import { request, shapedRequest } from "./kinds.ts"

type Options = Readonly<Record<string, unknown>>

export const envKeys = {
  envKeys: {
    list: request<() => HostResult<{ groups: readonly SavedKeyGroupListing[]; available?: boolean }>>(),
    saveGroup: request<(options: Options) => HostResult<{ group: SavedKeyGroupListing }>>(),
    setVar: request<(options: Options) => HostResult<{ group: SavedKeyGroupListing }>>(),
    removeVar: shapedRequest<(name: string) => HostResult, [{ readonly name: string }]>((name) => [{ name }]),
    removeGroup: shapedRequest<(id: string) => HostResult, [{ readonly id: string }]>((id) => [{ id }]),
    import: request<(options: Options) => HostResult<KeyImport>>(),
    importFile: shapedRequest<(options?: Options) => HostResult<KeyImport>, [Options]>((options) => [options ?? {}]),
    names: request<() => HostResult<{ names: readonly string[] }>>(),
    providers: request<() => HostResult<{ groups: readonly ProviderGroup[] }>>(),
    providerCatalog: request<() => HostResult<{ providers: readonly Options[] }>>(),
    providerModels: shapedRequest<
      (group: string, refresh?: boolean) => HostResult<{ models: readonly ProviderModel[] }>,
      [{ readonly group: string; readonly refresh: boolean | undefined }]
    >((group, refresh) => [{ group, refresh }]),
    refreshCatalog: request<() => HostResult>(),
    fetch: request<(options: Options) => HostResult<{ status: number; [field: string]: unknown }>>(),
  },
}
