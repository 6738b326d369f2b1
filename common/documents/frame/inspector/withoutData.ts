/** The data of a section's pictures would take the place of its words. */
export const withoutData = (html: string): string => html.replace(/(\bdata:[^,"'\s]{1,80},)[^"'()\s<>]{80,}/g, "$1…")
