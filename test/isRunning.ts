import { spawnSync } from "node:child_process"

/** A program that has ended may stay in the table, marked by a "Z", until its parent has taken note. */
export const isRunning = (pid: number): boolean =>
  /^[^Z]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(pid)]).stdout.toString())
