import { assert, test } from "vitest"
import { broughtHome } from "./broughtHome.ts"

const here = "/home/new/.config/Pelmora React"
const other = "/home/old/.config/Pelmora React"
const cases = [
  ["a copied folder uses its own notes", other, `${other}/memory`, `${here}/memory`],
  ["so does one whose notes were not copied", other, `${other}/memory-vaults/gone`, `${here}/memory-vaults/gone`],
  ["a vault that the user picked stays", other, "/home/old/Notes/memory", "/home/old/Notes/memory"],
  ["and so does one in another profile's folder", here, `${here} Profile Work/memory`, `${here} Profile Work/memory`],
  ["an older list is brought along", "", `${other}/memory`, `${here}/memory`],
  ["with a vault made by name", "", `${other}/memory-vaults/work`, `${here}/memory-vaults/work`],
  ["but not to a folder that is not here", "", `${other}/memory-vaults/gone`, `${other}/memory-vaults/gone`],
  ["the folder of an older version stays behind", "", "/home/new/.config/pelmora/memory", `${here}/memory`],
  ["a folder that only has its name does not", "", "/home/new/pelmora/memory", "/home/new/pelmora/memory"],
] as const

for (const [name, dataFolder, path, expected] of cases) {
  test(name, () => {
    const file = {
      cloud: { on: true },
      vaultPath: path,
      vaults: [{ id: "v", name: "Notes", path, color: "red" }],
      dataFolder,
    }
    const read = broughtHome(file, here, (folder) => !folder.endsWith("gone"))
    assert.deepEqual(read, {
      ...file,
      dataFolder: here,
      vaultPath: expected,
      vaults: [{ ...file.vaults[0]!, path: expected }],
    })
  })
}
