/** The one curve of everything that comes, opens or folds: a fast start and a long soft stop. */
export const PANEL_EASE = [0.22, 1, 0.36, 1] as const
