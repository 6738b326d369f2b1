import type { Playbook, PlaybookEntry } from "../../common/records/automation.ts"

/** Offered always, unless a playbook on disk has the same id. */
export const builtinSkills: readonly PlaybookEntry[] = [
  {
    id: "builtin.data-dashboard",
    name: "Data Dashboard",
    description: "Digest a dataset and build a live, filterable React dashboard.",
    icon: "BarChart3",
    builtin: true,
    steps: ["Clean & profile data", "Aggregate", "Author dashboard.jsx", "Render artifact"],
  },
  {
    id: "builtin.artifacts",
    name: "Generative Artifacts",
    description: "Author interactive in-chat React/HTML artifacts with the vendored toolkit.",
    icon: "Sparkles",
    builtin: true,
  },
  {
    id: "builtin.priorart",
    name: "Prior-Art Search",
    description: "Search USPTO + the web, verify citations, summarize claims.",
    icon: "FileSearch",
    builtin: true,
  },
  {
    id: "builtin.research",
    name: "Deep Research",
    description: "Fan out searches, fetch sources, synthesize a cited report.",
    icon: "Telescope",
    builtin: true,
  },
]

/** The playbooks found on disk, then those of the page whose id is not among them. */
export function withBuiltinPlaybooks(found: readonly Playbook[]): readonly PlaybookEntry[] {
  const listed = found.map(
    ({ id, name, description, icon, bundled, slug, path, assetRoot }): PlaybookEntry => ({
      id,
      name: name || id,
      description: description || "",
      icon: icon || "BookMarked",
      builtin: bundled,
      slug,
      path,
      assetRoot,
    }),
  )
  return [...listed, ...builtinSkills.filter(({ id }) => !listed.some((playbook) => playbook.id === id))]
}
