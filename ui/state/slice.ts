import type { AppStore } from "./store.ts"

/** A change of the top level of the state: fields, or a function of the state that answers them. */
type StateChange = Partial<AppStore> | ((state: AppStore) => Partial<AppStore>)
export type SetState = (change: StateChange) => void
export type GetState = () => AppStore

/** The actions of one area. Each is one `set` around a rule, with its effects beside it. */
export type Slice<Actions> = (set: SetState, get: GetState) => Actions
