import { useMemo } from "react"
import { useAppStore } from "../state/store.ts"
import { buildModelNodes } from "./personalModel/modelNodes.ts"
import { usePersonalModels } from "./personalModel/usePersonalModels.ts"
import { countLinks, inVault } from "./shownNotes.ts"

interface Choice {
  vaultId: string | undefined
  /** "all", or the one scope whose notes are shown. */
  scope: string
  hiddenKinds: ReadonlySet<string>
}

/** What the memory screen shows of the chosen vault, along with what was learned about the user. */
export function useShownNotes({ vaultId, scope, hiddenKinds }: Choice) {
  const allNotes = useAppStore((state) => state.memoryNotes)
  const allEdges = useAppStore((state) => state.memoryEdges)
  const models = usePersonalModels()

  const notes = useMemo(() => inVault(allNotes, vaultId), [allNotes, vaultId])
  const edges = useMemo(() => inVault(allEdges, vaultId), [allEdges, vaultId])
  const modelNodes = useMemo(() => buildModelNodes(models, notes, Date.now()), [models, notes])

  const inScope = useMemo(() => notes.filter((note) => scope === "all" || note.scope === scope), [notes, scope])
  const visible = useMemo(() => inScope.filter(({ type }) => !hiddenKinds.has(type)), [inScope, hiddenKinds])
  const linkCount = useMemo(() => countLinks(edges, visible), [edges, visible])

  const showsModels = (scope === "all" || scope === "global") && !hiddenKinds.has("model")
  const graphNotes = useMemo(
    () => (showsModels ? [...visible, ...modelNodes.map(({ node }) => node)] : visible),
    [visible, modelNodes, showsModels],
  )
  const graphEdges = useMemo(() => {
    const learned = modelNodes.flatMap(({ node }) => node.links.map((target) => ({ source: node.name, target })))
    return [...edges, ...learned]
  }, [edges, modelNodes])

  const kindCounts = useMemo(() => {
    const counts = new Map<string, number>(modelNodes.length > 0 ? [["model", modelNodes.length]] : [])
    for (const { type } of inScope) counts.set(type, (counts.get(type) ?? 0) + 1)
    return counts
  }, [inScope, modelNodes])

  return { notes, modelNodes, graphNotes, graphEdges, kindCounts, noteCount: visible.length, linkCount }
}
