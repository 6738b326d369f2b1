import { ShieldCheck } from "lucide-react"
import { useEffect } from "react"
import { TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { StandingInstructionsEditor } from "../account/StandingInstructionsEditor.tsx"
import { SettingToggle } from "../general/SettingToggle.tsx"
import { NoteKinds } from "./NoteKinds.tsx"
import { VaultsPanel } from "./VaultsPanel.tsx"

export function MemorySettings() {
  const hasDevices = useAppStore((state) => state.serverOffers.otherComputers)
  useEffect(() => void useAppStore.getState().loadMemory(), [])
  return (
    <>
      <TitledBlock
        title="Your instructions"
        desc={`Anything you write here is followed in every conversation${hasDevices ? ", on every device" : ""}, without you having to repeat it. Use it for how you want things done — facts are what the assistant remembers on its own.`}
      >
        <StandingInstructionsEditor />
      </TitledBlock>
      <TitledBlock
        title="Memory"
        desc="The assistant keeps what it learns - preferences, client facts, metric definitions, approaches that worked - as typed, linked markdown notes. Everything stays in a local folder on this machine; nothing is uploaded."
      >
        <SettingToggle field="memoryEnabled">
          Give the assistant its memory each turn (index + pinned notes)
        </SettingToggle>
        <SettingToggle field="memoryAutoCapture">
          Save automatically as it learns (off = only when you ask)
        </SettingToggle>
      </TitledBlock>
      <TitledBlock
        title="Vaults"
        desc="One markdown file per note, linked with [[wikilinks]] - each folder is a valid Obsidian vault. Keep separate vaults for separate bodies of work: each chat picks which ones it can see from the vault chip in its header, and the assistant reads and writes only those. Point a vault at a synced or existing folder if you like; external edits show up live."
      >
        <VaultsPanel />
        <NoteKinds />
      </TitledBlock>
      <footer className="settings-foot">
        <ShieldCheck className="i i14" />
        <p>
          Your notes stay in folders on this machine; your instructions are stored in your account
          {hasDevices && " so they follow you between devices"}. A chat only ever recalls from the vaults it has ticked.
          The per-turn index and recalled notes are sent to the model like any other prompt text; pinned notes are
          always included for their scope.
        </p>
      </footer>
    </>
  )
}
