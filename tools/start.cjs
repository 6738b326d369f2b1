// `npm start`. Each call into a drive that does not answer holds one of the threads by which Node.js reads files, and by
// itself it has four. Their number is fixed when the first of them is used, and loading a module does that.
require("./userEnvironment.cjs")
process.env.UV_THREADPOOL_SIZE ??= "32"
import("./start.mjs")
