import { UserMinus } from "lucide-react"
import { useState } from "react"
import { Button, IconButton, LoadingState, SectionLabel, SelectField, Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { PersonRow } from "../PersonRow.tsx"
import { useContacts } from "./contacts.ts"
import { LinkSection } from "./LinkSection.tsx"
import { NobodyToPick } from "./NobodyToPick.tsx"
import { PeoplePicker } from "./PeoplePicker.tsx"
import { ShareDialog } from "./ShareDialog.tsx"
import { isCoEditable, shareRoleLabels, shareRoleOptions } from "./shareRoles.ts"
import { useDocShares } from "./useDocShares.ts"
import { usePeopleSearch } from "./usePeopleSearch.ts"
import { WhoOpensLinks } from "./WhoOpensLinks.tsx"

interface ShareDocDialogProps {
  docId: string
  title: string
  docKind: string
  onClose: () => void
}

type DocShares = ReturnType<typeof useDocShares>

/** Who may open a document, by name or by link. Those who do not manage it only see who does. */
export function ShareDocDialog({ docId, title, docKind, onClose }: ShareDocDialogProps) {
  const access = useDocShares(docId)
  const contacts = useContacts()
  const manages = access.canManage && !access.isLoading
  const whoElse = access.link?.enabled ? " and whoever has its link" : ""
  return (
    <ShareDialog
      title={`Share “${title}”`}
      note={`Only people you add${whoElse} can open this document.`}
      onClose={onClose}
    >
      {manages && <DocLink docKind={docKind} access={access} />}
      {manages && contacts === "loading" && (
        <p className="share-note">
          <Spinner /> Loading your contacts…
        </p>
      )}
      {manages && contacts === "nobody" && (
        <NobodyToPick onClose={onClose}>
          Add someone as a friend and they'll show up here by name from then on — no team needed, and no code to read
          out. A team does the same for colleagues, and adds a shared Company Brain.
        </NobodyToPick>
      )}
      {manages && contacts === "somebody" && <DocPeople docKind={docKind} access={access} />}
      <PeopleWithAccess docKind={docKind} access={access} />
      {manages && contacts === "somebody" && access.shares.length === 0 && <NobodyElseYet docKind={docKind} />}
    </ShareDialog>
  )
}

function DocLink({ docKind, access }: { docKind: string; access: DocShares }) {
  const { link, isLinkBusy, setLink, turnLinkOff } = access
  const reachesOthers = useAppStore((state) => state.serverOffers.otherComputers)
  return (
    <LinkSection
      link={link}
      isBusy={isLinkBusy}
      turnOffTitle="The link stops working; people who already opened it keep access"
      onTurnOff={() => void turnLinkOff()}
      onRotate={() => void setLink(link?.role ?? "viewer", true)}
      offer={
        <>
          <p>
            {reachesOthers
              ? "No link yet. Create one to send this document to anyone with a Pelmora account, in or out of your team."
              : "No link yet. Create one for others who use Pelmora on this computer."}
          </p>
          <div className="buttons">
            <Button
              variant="ghost"
              size="sm"
              disabled={isLinkBusy}
              onClick={() => void setLink(isCoEditable(docKind) ? "editor" : "viewer")}
            >
              {isLinkBusy && <Spinner />} Create link
            </Button>
          </div>
        </>
      }
    >
      <div className="share-role">
        Whoever opens it can
        <SelectField
          variant="ghost"
          ariaLabel="Whoever opens the link"
          menuWidth={240}
          value={link?.role ?? "viewer"}
          options={shareRoleOptions(docKind)}
          disabled={isLinkBusy}
          onChange={(role) => void setLink(role)}
        />
      </div>
      <p>
        <WhoOpensLinks /> The document appears in their Library under <strong>Shared with you</strong>.
      </p>
    </LinkSection>
  )
}

const SEARCH_DELAY_MS = 220

function DocPeople({ docKind, access }: { docKind: string; access: DocShares }) {
  const [search, setSearch] = useState("")
  const [role, setRole] = useState(isCoEditable(docKind) ? ("editor" as const) : ("viewer" as const))
  const { people, isSearching } = usePeopleSearch(search, SEARCH_DELAY_MS)
  const { shares, owner, busyId, share } = access
  const known = new Set([owner?.user_id, ...shares.map(({ user_id }) => user_id)])
  return (
    <PeoplePicker
      search={search}
      onSearch={setSearch}
      isSearching={isSearching}
      people={people?.filter(({ user_id }) => !known.has(user_id)) ?? null}
      empty={
        isSearching
          ? "Searching…"
          : search.trim()
            ? "No friend or teammate matches that. Add them under Settings → Friends, or invite them to your team."
            : "Everyone you can pick from already has access."
      }
      busyId={busyId}
      onPick={({ user_id }) => void share(user_id, role)}
    >
      <SelectField
        variant="ghost"
        ariaLabel="What new people may do"
        align="right"
        menuWidth={240}
        value={role}
        options={shareRoleOptions(docKind)}
        onChange={setRole}
      />
    </PeoplePicker>
  )
}

function PeopleWithAccess({ docKind, access }: { docKind: string; access: DocShares }) {
  const { shares, owner, canManage, isLoading, busyId, share, unshare } = access
  if (isLoading) return <LoadingState />
  return (
    <section className="share-members">
      <SectionLabel>People with access</SectionLabel>
      {!owner && shares.length === 0 && <p>No one yet.</p>}
      {owner && (
        <PersonRow person={owner}>
          <small>Owner</small>
        </PersonRow>
      )}
      {shares.map((entry) => (
        <PersonRow key={entry.user_id} person={entry}>
          {busyId === entry.user_id && <Spinner />}
          {canManage ? (
            <>
              <SelectField
                variant="ghost"
                ariaLabel="May do"
                align="right"
                menuWidth={240}
                value={entry.role}
                options={shareRoleOptions(docKind)}
                disabled={busyId !== null}
                onChange={(role) => void share(entry.user_id, role)}
              />
              <IconButton
                title="Remove access"
                danger
                disabled={busyId !== null}
                onClick={() => void unshare(entry.user_id)}
              >
                <UserMinus className="i i14" />
              </IconButton>
            </>
          ) : (
            <small>{shareRoleLabels[entry.role]}</small>
          )}
        </PersonRow>
      ))}
    </section>
  )
}

function NobodyElseYet({ docKind }: { docKind: string }) {
  return (
    <p className="share-note">
      {isCoEditable(docKind) ? (
        <>
          Nobody else yet. Add a friend or teammate as <strong>Can edit</strong> and you’ll both be able to work on this
          at the same time, cursors and all.
        </>
      ) : (
        <>
          Nobody else yet. This file type can be shared for reading, but not edited together — add a teammate as{" "}
          <strong>Can view</strong>.
        </>
      )}
    </p>
  )
}
