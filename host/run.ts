import { startHost } from "./start.ts"

await startHost()
