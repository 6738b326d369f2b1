import type { Route } from "../http.ts"

/** What the application asks for by itself, answered with "nothing yet" until the areas are there. */
export const routes: readonly Route[] = [["GET", "/v1/connectors", () => ({ connectors: [] })]]
