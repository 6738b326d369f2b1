/** When an agent saves notes, as the setting "Save automatically as it learns" has it. */
export const SAVE_PROACTIVELY =
  "Use it PROACTIVELY, without asking, whenever you learn something worth keeping beyond this chat:"
export const SAVE_WHEN_ASKED =
  "The user has turned off automatic saving: save or update memory notes only if the task asks for it."
