import { type ComponentType, createElement, lazy, Suspense, useState } from "react"

/**
 * A component that loads when it is first shown, or before by its `preload`. Then it is there at once: a sign of waiting
 * that has appeared stays for 300 ms, however short the wait was.
 */
export function view<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined
  const preload = async () => (loaded = await load())
  const Loading = lazy(async () => ({ default: await preload() })) as ComponentType<Props>
  // biome-ignore lint/correctness/noComponentHookFactories: made once for each view, when this module loads
  function View(props: Props) {
    const [Shown] = useState(() => loaded ?? Loading)
    return createElement(Shown, props)
  }
  return Object.assign(View, { preload })
}

/** The same for something that opens over a view, which stays visible until it has loaded. */
export function overlay<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  const Overlay = view(load)
  return (props: Props) => createElement(Suspense, null, createElement(Overlay, props))
}
