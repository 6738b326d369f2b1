/** The panels that the Assistant wrote to last, for as long as the page lives. All others count as the user's. */
const prompted = new Set<string>()

export const markPrompted = (panelId: string): void => void prompted.add(panelId)
export const forgetPrompted = (panelId: string): void => void prompted.delete(panelId)
export const isPrompted = (panelId: string): boolean => prompted.has(panelId)
export const lastPrompter = (panelId: string): "assistant" | "user" => (isPrompted(panelId) ? "assistant" : "user")
