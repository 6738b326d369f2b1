import { useEffect, useState } from "react"
import { staysInside } from "../../../common/tools/paths.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

/**
 * The picture at a path of this computer as a data URL: undefined until it is read, null when it cannot be. With a
 * `folder` the path is read from there, and only what really lies in it.
 */
export function usePictureFile(path: string | undefined, folder?: string): string | null | undefined {
  const [read, setRead] = useState<{ readonly path: string; readonly dataUrl: string | null }>()
  useEffect(() => {
    if (!path) return
    let isWanted = true
    void quietly(folder ? readWithin(folder, path) : getBridge()?.readImageDataUrl?.(path)).then((dataUrl) => {
      if (isWanted) setRead({ path, dataUrl: dataUrl ?? null })
    })
    return () => {
      isWanted = false
    }
  }, [path, folder])
  return read?.path === path ? read?.dataUrl : undefined
}

async function readWithin(folder: string, path: string): Promise<string | null | undefined> {
  // Before anything is looked up: a path may name another computer, which would learn of it.
  if (!staysInside(folder, path)) return null
  const [root, place] = (await getBridge()?.realPlaces?.(folder, [folder, path])) ?? []
  return root && place && staysInside(root, place) ? getBridge()?.readImageDataUrl?.(place) : null
}
