import type { KeyboardEvent } from "react"

/** Whether somebody has pressed Enter to go on. The Enter that ends a composition belongs to the input method. */
export const isEnter = ({ key, nativeEvent }: KeyboardEvent): boolean => key === "Enter" && !nativeEvent.isComposing
