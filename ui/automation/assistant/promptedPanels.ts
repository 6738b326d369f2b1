/** When the Assistant last wrote to a panel, for as long as the page lives. All others count as the user's. */
const promptTimes = new Map<string, number>()

export const markPromptedByAssistant = (panelId: string): void => void promptTimes.set(panelId, Date.now())
export const forgetPrompted = (panelId: string): void => void promptTimes.delete(panelId)
export const lastPromptAt = (panelId: string): number | undefined => promptTimes.get(panelId)
export const isPrompted = (panelId: string): boolean => promptTimes.has(panelId)
export const lastPrompter = (panelId: string): "assistant" | "user" => (isPrompted(panelId) ? "assistant" : "user")
