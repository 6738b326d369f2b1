import { useAppStore } from "../../state/store.ts"

/** Whether nothing could answer a message: the account's server runs no model, and the user has saved no key. */
export const useLacksModel = (): boolean =>
  useAppStore(({ serverHasModels, providerGroups }) => serverHasModels === false && providerGroups.length === 0)
