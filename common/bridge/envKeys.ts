import type { HostResult } from "../records/account.ts"
import type {
  KeyedFetchRequest,
  KeyedFetchResult,
  KeyImportResult,
  KeyImportTarget,
  ProviderCatalogEntry,
  ProviderGroupEntry,
  ProviderModel,
  SavedKeyGroupInput,
  SavedKeyGroupListing,
} from "../records/credentials.ts"
import { request, shapedRequest } from "./kinds.ts"

type Cancelled = { readonly ok: false; readonly cancelled: true; readonly error?: undefined }
type FileImport = HostResult<KeyImportResult & { readonly file: string }> | Cancelled

export const envKeys = {
  envKeys: {
    list: request<() => HostResult<{ groups: readonly SavedKeyGroupListing[]; available: boolean }>>(),
    saveGroup: request<(group: SavedKeyGroupInput) => HostResult<{ group: SavedKeyGroupListing }>>(),
    setVar:
      request<
        (key: { group: string; name: string; value: string }) => HostResult<{ readonly group: SavedKeyGroupListing }>
      >(),
    removeVar: shapedRequest<(name: string) => HostResult, [{ readonly name: string }]>((name) => [{ name }]),
    removeGroup: shapedRequest<(id: string) => HostResult, [{ readonly id: string }]>((id) => [{ id }]),
    import: request<(lines: KeyImportTarget & { readonly text: string }) => HostResult<KeyImportResult>>(),
    importFile: shapedRequest<(target?: KeyImportTarget) => FileImport, [KeyImportTarget]>((target) => [target ?? {}]),
    names: request<() => HostResult<{ names: readonly string[] }>>(),
    providers: request<() => HostResult<{ groups: readonly ProviderGroupEntry[] }>>(),
    providerCatalog: request<() => HostResult<{ providers: readonly ProviderCatalogEntry[] }>>(),
    providerModels: shapedRequest<
      (group: string, refresh?: boolean) => HostResult<{ models: readonly ProviderModel[] }>,
      [{ readonly group: string; readonly refresh: boolean | undefined }]
    >((group, refresh) => [{ group, refresh }]),
    refreshCatalog: request<() => HostResult<{ size: number; fetchedAt: number }>>(),
    fetch: request<(request: KeyedFetchRequest) => HostResult<{ response: KeyedFetchResult }>>(),
  },
}
