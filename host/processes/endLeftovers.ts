// A program of its own, which endAfterHost.ts runs when the host has gone without ending what it had started.
import { endLeftover } from "./processTree.ts"

await Promise.all(process.argv.slice(2).map((number) => endLeftover(Number(number))))
