/** Of each of these the server makes an account one model, when it is first asked for. */
export const PERSONAL_FAMILIES: readonly string[] = ["vrel-1", "vrel-2"]

export const familyLabel = (family: string): string => (family === "vrel-2" ? "Vrel 2" : "Vrel 1.0")
