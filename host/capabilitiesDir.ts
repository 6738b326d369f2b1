import { join } from "node:path"
import type { Host } from "./host.ts"

/** The pages about what the application can do. An ordinary folder, since agents in terminals read it too. */
export const qbfCapabilitiesDir = (host: Host): string => join(host.shell.paths.resources(), "qbf-capabilities")
