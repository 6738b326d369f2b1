// `import text from "./script.ts?script"` gives the script as one piece of code, for pages that are served as text.
import { build } from "vite"

const MARK = "?script"
// Other plugins leave modules alone whose names begin like this.
const TEXT = "\0script-text:"

export function scriptText() {
  return {
    name: "script-text",
    enforce: "pre",
    async resolveId(source, importer) {
      if (!source.endsWith(MARK)) return null
      const script = await this.resolve(source.slice(0, -MARK.length), importer, { skipSelf: true })
      return script && TEXT + script.id
    },
    async load(id) {
      if (!id.startsWith(TEXT)) return null
      const file = id.slice(TEXT.length)
      const { output } = await build({
        configFile: false,
        logLevel: "warn",
        build: { write: false, target: "chrome120", rolldownOptions: { input: file, output: { format: "iife" } } },
      })
      for (const name of Object.keys(output[0].modules)) this.addWatchFile(name)
      // An end tag inside the code would end the script element that it is put into.
      const code = output[0].code.trim().replaceAll("</script", "<\\/script")
      return `export default ${JSON.stringify(code)}`
    },
  }
}
