import { useEffect, useState } from "react"
import { FEATURES } from "../../../common/features.ts"
import { callServer } from "../../account/callServer.ts"
import { PERSONAL_FAMILIES } from "../../models/personalFamilies.ts"
import { quietly } from "../../state/quietly.ts"
import type { PersonalModel } from "./modelNodes.ts"

const NONE: readonly PersonalModel[] = []

async function readModel(family: string): Promise<PersonalModel> {
  const status = await callServer("vrelGetModel", null, family)
  return { status, items: await callServer("vrelListCorpus", null, family) }
}

/** The user's own models; none where they are not part of the build. */
export function usePersonalModels(): readonly PersonalModel[] {
  const [models, setModels] = useState(NONE)
  useEffect(() => {
    if (!FEATURES.vrel) return
    void Promise.all(PERSONAL_FAMILIES.map((family) => quietly(readModel(family)))).then((found) =>
      setModels(found.filter((model) => model !== undefined)),
    )
  }, [])
  return models
}
