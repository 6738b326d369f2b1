/** A model that thinks spends a smaller limit on its thoughts alone, and answers nothing. */
export const LEAST_OUTPUT_TOKENS = 4_096
