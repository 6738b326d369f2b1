import { getBridge } from "../bridge.ts"

/** For every text that the page itself hands to a model, before it is cut: puts references in place of saved keys. */
export const hideKeys = async (text: string): Promise<string> => (text && (await getBridge()?.hideKeys?.(text))) || text
