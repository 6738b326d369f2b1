import { SelectField, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** For which team the account's model and transcription requests are made. */
export function RequestTeam() {
  const orgs = useAppStore((state) => state.orgs)
  const chosen = useAppStore((state) => state.settings.requestOrgId)
  const teams = orgs.filter(({ suspended }) => !suspended).map(({ id, name }) => ({ value: id, label: name }))
  return (
    <TitledBlock title="Model use" desc="Whom your model and transcription requests are made for on this device.">
      <div className="team-invite">
        <SelectField
          ariaLabel="Requests are made for"
          value={teams.find(({ value }) => value === chosen)?.value ?? ""}
          options={[{ value: "", label: "Your own account" }, ...teams]}
          onChange={(orgId) => useAppStore.getState().setRequestOrg(orgId || null)}
        />
      </div>
    </TitledBlock>
  )
}
