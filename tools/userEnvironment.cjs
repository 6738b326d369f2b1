// What the application starts for its user must find their programs and settings, and not those of this project. npm
// hands on both: it adds variables of its own, this project's settings among them, and folders to the search path.
const { readFileSync } = require("node:fs")
const { basename, delimiter } = require("node:path")

const { env } = process
// What is only started from within another script of npm, such as a test run, is given its environment by that.
if (env.npm_lifecycle_script?.includes(basename(process.argv[1]))) {
  const given = givenToNpm() ?? withoutOwn()
  for (const name of Object.keys(env)) if (!(name in given)) delete env[name]
  Object.assign(env, given)
}

/** What npm itself was started with, as far as the system tells. */
function givenToNpm() {
  try {
    for (let pid = process.ppid; pid > 1; pid = parentOf(pid)) {
      const lines = readFileSync(`/proc/${pid}/environ`, "utf8").matchAll(/([^=\0]+)=([^\0]*)/g)
      const given = Object.fromEntries(Array.from(lines, ([, name, value]) => [name, value]))
      // Between npm and this process there may be a shell, which has the same as this one.
      if (given.npm_lifecycle_event !== env.npm_lifecycle_event) return given
    }
  } catch {} // only Linux has such files
}

function parentOf(pid) {
  const stat = readFileSync(`/proc/${pid}/stat`, "latin1")
  return Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[1])
}

function withoutOwn() {
  const isOwn = (name) => /^npm_|^(?:INIT_CWD|NODE)$/.test(name)
  const left = Object.entries(env).filter(([name]) => !isOwn(name))
  return Object.fromEntries(left.map(([name, value]) => [name, /^path$/i.test(name) ? behindOwnFolders(value) : value]))
}

/** The last of npm's folders always is the one with this name. */
function behindOwnFolders(path) {
  const folders = path.split(delimiter)
  return folders.slice(folders.findIndex((folder) => /[\\/]node-gyp-bin$/.test(folder)) + 1).join(delimiter)
}
