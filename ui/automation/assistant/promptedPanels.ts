/** The panels that the Assistant wrote to last, for as long as the page lives. All others count as the user's. */
const lastPrompterByChat = new Set<string>()

export const markPromptedByAssistant = (panelId: string): void => void lastPrompterByChat.add(panelId)
export const forgetPrompted = (panelId: string): void => void lastPrompterByChat.delete(panelId)
export const isPrompted = (panelId: string): boolean => lastPrompterByChat.has(panelId)
export const lastPrompter = (panelId: string): "assistant" | "user" => (isPrompted(panelId) ? "assistant" : "user")
