import type { Settings } from "../../../common/records/settings.ts"
import { AccentPicker } from "../../kit/AccentPicker.tsx"
import { SegmentedControl, type SegmentOption, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { AutopilotPanel } from "../autopilot/AutopilotPanel.tsx"
import { keyStoreName } from "../keyStore.tsx"
import { SavedSignInsPanel } from "../signIns/SavedSignInsPanel.tsx"
import { SettingToggle } from "./SettingToggle.tsx"
import { TextSizeSlider } from "./TextSizeSlider.tsx"
import { UpdatesBlock } from "./UpdatesPanel.tsx"

export function GeneralSettings() {
  const { otherComputers } = useAppStore((state) => state.serverOffers)
  return (
    <>
      <TitledBlock
        title="Accent color"
        desc="Retints the entire app live. If your team has a default colour, picking one here replaces it for you on this device."
      >
        <AccentPicker />
      </TitledBlock>
      {otherComputers ? (
        <TitledBlock
          title="Your chats on every device"
          desc="Your private chats are kept in your account, so a conversation you start on one device is there on the next one you sign in on. Shared chats and chats attached to a document are not affected — those already sync on their own. Turning this off leaves new chats only on the device they were typed on."
        >
          <SettingToggle field="syncChats">Keep my chats on every device I sign in on</SettingToggle>
        </TitledBlock>
      ) : (
        <TitledBlock
          title="Your chats in your account"
          desc="Your account is on this computer. With a copy of your chats in it, they are there in every profile of Pelmora that you sign in to."
        >
          <SettingToggle field="syncChats">Keep a copy of my chats in my account</SettingToggle>
        </TitledBlock>
      )}
      <TitledBlock title="Motion & behavior">
        <SettingToggle field="reduceMotion" inverted>
          Animations & ambient backdrop
        </SettingToggle>
        <SettingToggle field="showThinking">Show the assistant's thinking</SettingToggle>
        <SettingToggle field="compactToolSteps">Compact tool-call rows</SettingToggle>
        <SettingToggle field="sendOnEnter">Send on Enter (Shift+Enter for newline)</SettingToggle>
      </TitledBlock>
      <TitledBlock
        title="Improve prompt"
        desc="The wand button, just left of send in the message bar, rewrites your draft into a sharper prompt before you send it. On its own it only reads what you typed. These two settings let it look further."
      >
        <SettingToggle
          field="promptSuggestContext"
          note="Lets it turn a follow-up like “now do the same for the other one” into a prompt that stands on its own. Recent turns of this chat are sent to the rewriting model."
        >
          Let it read the conversation so far
        </SettingToggle>
        <SettingToggle
          field="promptSuggestTools"
          note="Lets it name real files and functions instead of guessing. Reading only — listing folders, reading files and searching text, never outside the working folder and never a write or a command."
        >
          Let it look through the chat's working folder
        </SettingToggle>
      </TitledBlock>
      <TitledBlock
        title="Live presence in shared documents"
        desc="When several people have the same shared document open you normally see where each of them is working: their cursor and selection in their own colour, their name beside it, a box around the section they're pointing at, and a brief highlight over text they just changed. This is your own display preference — turning it off hides that layer for you only, and the document still updates live as they type."
      >
        <SettingToggle field="showCollabCursors">
          Show collaborators' cursors, selections and edit highlights
        </SettingToggle>
      </TitledBlock>
      <TitledBlock title="Text size">
        <TextSizeSlider />
      </TitledBlock>
      <TitledBlock
        title="Reliability"
        desc="If your selected model becomes unavailable mid-reply (after automatic retries), Pelmora can finish the reply on a backup model from another provider. The switch is always shown in the chat — never silent. Off = the reply fails with an error instead."
      >
        <SettingToggle field="modelFailover">Continue on a backup model when the selected one is down</SettingToggle>
      </TitledBlock>
      <TitledBlock
        title="Generation speed"
        desc="Adds the last reply's writing speed to the context details above the message bar: output tokens a second, timed from the first word to the last, so thinking time is not counted against it."
      >
        <SettingToggle field="showGenerationSpeed">Show tokens per second</SettingToggle>
      </TitledBlock>
      <TitledBlock
        title="Assistant"
        desc="The Assistant (Ctrl+J) can type into and broadcast to your terminals and chats. Choose when it must ask before an irreversible multi-panel send."
      >
        <BroadcastChoice />
      </TitledBlock>
      <UpdatesBlock />
      <TitledBlock
        title="Autopilot"
        desc="Tasks the assistant wrote for you that run on their own — on a schedule, when a file appears, on a hotkey — using only what you approved for each. A task that reaches something irreversible asks first, bottom-right. Pause everything here at any time."
      >
        <AutopilotPanel />
      </TitledBlock>
      <TitledBlock
        title="Saved sign-ins"
        desc={`Passwords the assistant can type for you without ever seeing them. Each one is encrypted with your ${keyStoreName()} and stays on this computer. The assistant can also ask you for one in the chat when it reaches a sign-in page.`}
      >
        <SavedSignInsPanel />
      </TitledBlock>
    </>
  )
}

const broadcastChoices: readonly SegmentOption<Settings["broadcastConfirm"]>[] = [
  { value: "immediate", label: "Execute immediately" },
  { value: "multi", label: "Confirm 2+ panels" },
  { value: "always", label: "Always confirm" },
]

function BroadcastChoice() {
  const broadcastConfirm = useAppStore((state) => state.settings.broadcastConfirm)
  return (
    <SegmentedControl
      label="When the Assistant asks"
      value={broadcastConfirm}
      options={broadcastChoices}
      onChange={(choice) => useAppStore.getState().patchSettings({ broadcastConfirm: choice })}
    />
  )
}
