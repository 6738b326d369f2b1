import { fileURLToPath } from "node:url"
import { shippedFile } from "../../shippedFile.ts"

/** Not the first python3 of the path, which may be a project's own without the system's modules. */
export const PYTHON = "/usr/bin/python3"
export const HELPER_FOLDER = fileURLToPath(shippedFile("desktop/helper"))

/** What Python needs to run the helper, untouched by its user's own modules and leaving no files behind. */
export const helperArgs = (mode: string, folder = HELPER_FOLDER) => ["-B", "-E", "-s", `${folder}/main.py`, mode]
