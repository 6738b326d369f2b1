// A program of its own, which endAfterHost.ts runs when the host has gone without ending what it had started.
import { endLeftovers } from "./processTree.ts"

await endLeftovers(process.argv.slice(2).map(Number))
