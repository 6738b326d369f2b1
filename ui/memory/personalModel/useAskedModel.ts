import { useEffect } from "react"
import { useAppStore } from "../../state/store.ts"
import type { ModelNode } from "./modelNodes.ts"

/** Opens the model whose settings were asked for, once the server has told of it. A new one is the first. */
export function useAskedModel(nodes: readonly ModelNode[], open: (name: string) => void): void {
  const asked = useAppStore((state) => state.vrelToOpen)
  useEffect(() => {
    const hub =
      asked === null ? undefined : (nodes.find(({ model, item }) => !item && model.status.id === asked) ?? nodes[0])
    if (!hub) return
    open(hub.node.name)
    useAppStore.setState({ vrelToOpen: null })
  }, [asked, nodes, open])
}
