import { startHost } from "./main.ts"

startHost()
