import type { KeyedFetchRequest, KeyedFetchResult } from "../../../common/records/credentials.ts"
import { httpFetch } from "../../http.ts"
import type { ModelCatalog } from "../../models/catalogs/modelCatalog.ts"
import type { Sealer } from "../sealer.ts"
import { keyedFetch } from "./keyedFetch.ts"
import { createProviderAccounts, type ProviderAccounts } from "./providerAccounts.ts"
import { createSavedKeys, type SavedKeys } from "./savedKeys.ts"

/** The saved API keys and everything that is done with them. */
export interface EnvVault extends SavedKeys, ProviderAccounts {
  keyedFetch(request: KeyedFetchRequest): Promise<KeyedFetchResult>
}

interface EnvVaultOptions {
  /** Asked for when the file is needed, since the user-data folder is fixed late. */
  readonly path: () => string
  readonly sealer: Sealer
  readonly catalog: ModelCatalog | null
  /** Tests answer for the providers, whose addresses are fixed. */
  readonly http?: typeof httpFetch
  readonly providerBase?: string | undefined
}

export function createEnvVault(options: EnvVaultOptions): EnvVault {
  const { path, sealer, catalog, http = httpFetch, providerBase } = options
  const keys = createSavedKeys({ path, sealer, onValueSaved: (groupId) => accounts.forgetModels(groupId) })
  const accounts = createProviderAccounts(keys, { catalog, http, providerBase })
  return { ...keys, ...accounts, keyedFetch: (request) => keyedFetch(request, keys, http) }
}
