import { assert, test } from "vitest"
import { projectOptions } from "./namedProjects.ts"
import { emptyProject } from "./placement.ts"

test("a menu tells two projects of one name apart by their folders, and says nothing of the others'", () => {
  const places = { Garden: "/home/garden", Taxes: "/home/2024/Taxes", taxes: "C:\\Users\\a\\2025\\Taxes", "taxes ": "" }
  const projects = Object.entries(places).map(([name, path]) => ({ ...emptyProject(path, name), path }))
  assert.deepEqual(
    projectOptions(projects).map(({ hint }) => hint),
    [undefined, "2024/Taxes", "2025/Taxes", "No folder"],
  )
})
