import { TitledBlock, Toggle } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { SetupEditor } from "./SetupEditor.tsx"
import type { TeamProps } from "./useTeam.ts"

/** Whether the user's account takes over what the team has set up, and what that is. */
export function TeamExperience({ org, teams }: TeamProps) {
  const { orgs, isBusy, runTeamAction, details } = teams
  const { name, customizationActive: isOn, hasCustomization } = org
  const other = isOn ? undefined : orgs.find((team) => team.customizationActive)
  const use = (on: boolean) =>
    runTeamAction(
      () => useAppStore.getState().setOrgCustomization(on ? org.id : null),
      on ? `You’re now using ${name}’s setup.` : "Team setup turned off.",
    )
  return (
    <TitledBlock
      title="Team experience"
      desc="Whether this team's look, guidance and extra features are applied to your account, and what new members meet when they arrive."
    >
      <Toggle
        checked={isOn}
        title={`Use ${name}’s setup`}
        disabled={isBusy || (!hasCustomization && !isOn)}
        onChange={(on) => void use(on)}
        label={
          <>
            Use {name}’s setup
            <small>
              {hasCustomization
                ? "Applies this team’s logo and name, the guidance its agents follow, and any features it unlocks for you."
                : "This team has nothing set up yet, so there is nothing to apply."}
            </small>
          </>
        }
      />
      {other && (
        <p className="faint team-note">
          Turning this on switches off <strong>{other.name}</strong>, which your account uses now. Only one team’s setup
          applies at a time.
        </p>
      )}
      {details.setup && (
        <SetupEditor key={details.setup.load} org={org} teams={teams} presentation={details.setup.presentation} />
      )}
    </TitledBlock>
  )
}
