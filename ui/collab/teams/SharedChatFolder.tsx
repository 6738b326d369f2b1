import { SelectField, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** Where chats go that others share with the user. */
export function SharedChatFolder() {
  const projects = useAppStore((state) => state.projects)
  const chosen = useAppStore((state) => state.settings.sharedChatGroupId)
  const folders = projects.flatMap(({ name, groups }) =>
    groups.map((group) => ({ value: group.id, label: `${name} · ${group.name}` })),
  )
  const value = folders.some((folder) => folder.value === chosen) ? chosen! : ""
  const choose = (groupId: string) => useAppStore.getState().patchSettings({ sharedChatGroupId: groupId || undefined })
  return (
    <TitledBlock title="Collaboration" desc="How work other people send your way behaves on this device.">
      <div className="team-invite">
        <h3>Where shared chats are filed</h3>
        <p className="faint">
          A chat a teammate shares with you simply appears in your Sessions tab — there is nothing to accept. Choose the
          folder it lands in.
        </p>
        <SelectField
          ariaLabel="Where shared chats are filed"
          value={value}
          options={[{ value: "", label: "Shared (created automatically)" }, ...folders]}
          onChange={choose}
        />
        {!value && (
          <p className="faint">
            A folder called <strong>Shared</strong> is created the first time one arrives.
          </p>
        )}
      </div>
    </TitledBlock>
  )
}
