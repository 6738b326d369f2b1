export const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main"
export const OFFICE_RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"

/** A part of the workbook with its root element. */
export const part = (root: string, content: string, namespaces = ""): string =>
  `${DECLARATION}<${root} xmlns="${MAIN}"${namespaces}>${content}</${root}>`
