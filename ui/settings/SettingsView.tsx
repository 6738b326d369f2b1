import "./settings.css"
import { m } from "framer-motion"
import { useEffect, useState } from "react"
import { useInFront } from "../state/inFront.ts"
import { useAppStore } from "../state/store.ts"
import { SETTINGS_SECTIONS, type SettingsSection } from "./sections.ts"

export function SettingsView() {
  const pending = useAppStore((state) => state.ui.pendingSettingsTab)
  const hasBilling = useAppStore((state) => state.serverOffers.billing)
  const [activeId, setActiveId] = useState(pending ?? "general")
  const active = SETTINGS_SECTIONS.find((section) => section.id === activeId) ?? SETTINGS_SECTIONS[0]!
  const { id, Page } = active
  const labelOf = (section: SettingsSection) => (!hasBilling && section.labelWithoutBilling) || section.label
  useInFront("section", labelOf(active))

  // Whoever opens the settings names the section that it wants, also while they are open.
  useEffect(() => {
    if (!pending) return
    setActiveId(pending)
    useAppStore.getState().patchUI({ pendingSettingsTab: null })
  }, [pending])

  return (
    <main className="sheet settings">
      <nav className="settings-rail" aria-label="Settings">
        <h1>Settings</h1>
        <p>General, account & memory.</p>
        {SETTINGS_SECTIONS.map((section) => (
          <button
            key={section.id}
            type="button"
            className="row"
            aria-current={section.id === id ? "page" : undefined}
            onClick={() => setActiveId(section.id)}
          >
            {section.id === id && (
              <m.i
                className="mark"
                layoutId="settings-section"
                transition={{ type: "spring", stiffness: 500, damping: 36 }}
              />
            )}
            <section.icon className="i" />
            <span>{labelOf(section)}</span>
          </button>
        ))}
      </nav>
      <div key={id} className="settings-page">
        <div>
          <Page />
        </div>
      </div>
    </main>
  )
}
