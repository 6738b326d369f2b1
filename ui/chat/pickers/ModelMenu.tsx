import { AudioLines, Check, Search } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import type { ModelInfo } from "../../../common/records/models.ts"
import { MenuGroup } from "../../kit/index.ts"
import { isListening, modelGroups } from "../../models/modelGroups.ts"
import type { ModelLists } from "../../models/modelRows.ts"
import { useAppStore } from "../../state/store.ts"

interface ModelMenuProps {
  value: string
  lists: ModelLists
  onPick: (modelId: string) => void
}

/** All models that can be chosen, with a search that knows even more. */
export function ModelMenu({ value, lists, onPick }: ModelMenuProps) {
  const account = useAppStore((state) => state.account)
  const [query, setQuery] = useState("")
  const groups = modelGroups(query, lists, account)
  const first = groups.flatMap(({ models }) => models).find(({ unavailable }) => !unavailable)

  const search = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Also when the menu was opened while someone was typing, which menus otherwise do not disturb.
    search.current?.focus({ preventScroll: true })
    // A provider that did not answer earlier may do so now; the host remembers the lists of the others.
    void useAppStore.getState().refreshByoModels()
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" })
  }, [])

  return (
    <>
      <label className="menu-search">
        <Search className="i i14" />
        <input
          ref={search}
          placeholder="Search all models"
          aria-label="Search all models"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.nativeEvent.isComposing) return
            event.preventDefault()
            if (query.trim() && first) onPick(first.id)
          }}
        />
      </label>
      <div ref={list} className="choices" role="listbox" aria-label="Models">
        {groups.map(({ label, models }) => (
          <MenuGroup key={label ?? ""} label={label}>
            {models.map((model) => (
              <ModelRow
                key={model.id}
                model={model}
                isChosen={model.id === value}
                listens={isListening(model, lists.orAllModels)}
                onPick={onPick}
              />
            ))}
          </MenuGroup>
        ))}
        {groups.length === 0 && <p className="menu-empty">No model matches “{query.trim()}”.</p>}
      </div>
    </>
  )
}

interface ModelRowProps {
  model: ModelInfo
  isChosen: boolean
  listens: boolean
  onPick: (modelId: string) => void
}

function ModelRow({ model, isChosen, listens, onPick }: ModelRowProps) {
  const { id, name, badge, description, unavailable } = model
  return (
    <button
      type="button"
      role="option"
      aria-selected={isChosen}
      className="item"
      disabled={unavailable}
      onClick={() => onPick(id)}
    >
      <span className="cut">
        {name} {badge && <em>{badge}</em>}
        <small className="cut">{description ?? model.provider}</small>
      </span>
      {listens && (
        <span className="mark" title="Listens to recordings">
          <AudioLines className="i i14" aria-label="Listens to recordings" />
        </span>
      )}
      {isChosen && <Check className="i" />}
    </button>
  )
}
