import { request } from "./kinds.ts"

export const claude = {
  claude: {
    getFastMode: request<() => boolean>(),
    setFastMode: request<(on: boolean) => boolean>(),
  },
}
