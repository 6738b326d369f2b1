import { provideServices } from "../state/services.ts"

/** Lets the page run the routines that are due. Their code loads with the first one. */
export function startAutomation(): void {
  provideServices({
    runLocalRoutine: async (event) => (await import("./routines/runLocalRoutine.ts")).runLocalRoutine(event),
  })
}
