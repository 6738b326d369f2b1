export const MAX_LABEL_LENGTH = 60

/** Saved keys and sign-ins whose labels are equal in this form are one entry. */
export const comparedLabel = (label: string): string =>
  label.trim().slice(0, MAX_LABEL_LENGTH).trim().normalize().toLowerCase()
