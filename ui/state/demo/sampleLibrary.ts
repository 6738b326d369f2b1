import { getBridge } from "../../bridge.ts"

/** What stands in for the Library where the page runs without the host; nothing in the application. */
export const sampleLibrary = async () => (getBridge() ? undefined : import("./library.ts"))
