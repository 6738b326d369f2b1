// A program of its own, which endAfterHost.ts runs when the host has gone without ending what it had started.
import { endProcessTree } from "./processTree.ts"

await Promise.all(process.argv.slice(2).map((pid) => endProcessTree(Number(pid), 500)))
