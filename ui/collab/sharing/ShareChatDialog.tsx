import { UserMinus } from "lucide-react"
import { useCallback, useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CollabPerson } from "../../../common/records/account.ts"
import type { DocumentShare, ShareLink } from "../../../common/records/cloudDocuments.ts"
import { Button, IconButton, SectionLabel, Spinner } from "../../kit/index.ts"
import { sharedDocOf } from "../../state/sharingAccount.ts"
import { useAppStore } from "../../state/store.ts"
import { disableShareLink, listDocShares, removeDocShare, setShareLink } from "../calls.ts"
import { PersonRow, personLabel } from "../PersonRow.tsx"
import { useContacts } from "./contacts.ts"
import { LinkSection } from "./LinkSection.tsx"
import { NobodyToPick } from "./NobodyToPick.tsx"
import { PeoplePicker } from "./PeoplePicker.tsx"
import { ShareDialog } from "./ShareDialog.tsx"
import { usePeopleSearch } from "./usePeopleSearch.ts"
import { WhoOpensLinks } from "./WhoOpensLinks.tsx"

interface ShareChatDialogProps {
  chatId: string
  onClose: () => void
}

/** Who is in a chat, and how others get in. The chat goes to the server with the first link or person. */
export function ShareChatDialog({ chatId, onClose }: ShareChatDialogProps) {
  const canManage = useAppStore(
    ({ chats, account }) => !sharedDocOf(chats[chatId], account) || chats[chatId]?.sharedRole === "owner",
  )
  const owner = useAppStore(({ chats }) => chats[chatId]?.sharedOwner || "A teammate")
  return (
    <ShareDialog
      title="Share this chat"
      note="Everyone you add gets the whole conversation — every message already in it — and can reply. Whoever sends a message runs that turn."
      onClose={onClose}
    >
      {canManage ? (
        <ChatPeople chatId={chatId} onClose={onClose} />
      ) : (
        <p className="share-note">{owner} shared this chat with you. Only they can change who else is in it.</p>
      )}
    </ShareDialog>
  )
}

function ChatPeople({ chatId, onClose }: ShareChatDialogProps) {
  const docId = useAppStore(({ chats, account }) => sharedDocOf(chats[chatId], account))
  const [search, setSearch] = useState("")
  const { people, isSearching } = usePeopleSearch(search)
  const contacts = useContacts()
  const { members, link, setLink, load } = useMembers(docId)
  const [busyId, setBusyId] = useState<string | null>(null)
  const [isWorking, setIsWorking] = useState(false)
  const [error, setError] = useState("")

  async function work(change: () => Promise<void>): Promise<void> {
    setIsWorking(true)
    setError("")
    await change().catch((failure) => setError(messageOf(failure)))
    setIsWorking(false)
  }
  const makeLink = (rotate: boolean) =>
    work(async () => {
      const published = await useAppStore.getState().ensureSharedChatDoc(chatId)
      if (!published.ok) throw new Error(published.error || "Could not publish this chat.")
      setLink(await setShareLink(published.docId, "editor", rotate))
    })
  const turnOff = () =>
    work(async () => {
      if (!docId) return
      await disableShareLink(docId)
      setLink({ enabled: false, code: null, url: null, role: "editor", created_at: null })
    })

  async function add(person: CollabPerson): Promise<void> {
    setBusyId(person.user_id)
    setError("")
    const { shareChat, pushToast } = useAppStore.getState()
    const shared = await shareChat(chatId, { user_id: person.user_id })
    setBusyId(null)
    if (!shared.ok) return setError(shared.error || "Could not share this chat.")
    pushToast({ kind: "success", text: `Shared with ${personLabel(person)}. It's in their shared folder now.` })
    await load(useAppStore.getState().chats[chatId]?.sharedDocId)
  }
  async function remove({ user_id }: DocumentShare): Promise<void> {
    if (!docId) return
    setBusyId(user_id)
    setError("")
    try {
      await removeDocShare(docId, user_id)
      await load(docId)
    } catch (failure) {
      setError(messageOf(failure))
    }
    setBusyId(null)
  }

  const others = people?.filter(({ user_id }) => !members.some((member) => member.user_id === user_id)) ?? null
  return (
    <>
      <LinkSection
        link={link}
        isBusy={isWorking}
        turnOffTitle="The link stops working; people who already opened it stay in the chat"
        onTurnOff={() => void turnOff()}
        onRotate={() => void makeLink(true)}
        offer={<LinkOffer isWorking={isWorking} onCreate={() => makeLink(false)} />}
      >
        <p>
          Whoever opens it reads <strong>the whole conversation</strong>, everything already in it included, and can
          reply. <WhoOpensLinks />
        </p>
      </LinkSection>
      {contacts === "nobody" ? (
        <NobodyToPick onClose={onClose}>
          Add someone as a friend and they'll appear here by name from then on — no team needed, and no code to read
          out. A team does the same for colleagues. The link above already works without either.
        </NobodyToPick>
      ) : (
        <PeoplePicker
          search={search}
          onSearch={setSearch}
          isSearching={isSearching}
          people={others}
          empty={
            members.length > 0 && !search
              ? "Everyone you can pick from is already in this chat."
              : "No friend or teammate matches that. Add them under Settings → Friends, or invite them to your team."
          }
          busyId={busyId}
          onPick={(person) => void add(person)}
        />
      )}
      {members.length > 0 && (
        <section className="share-members">
          <SectionLabel>In this chat</SectionLabel>
          {members.map((member) => (
            <PersonRow key={member.user_id} person={member}>
              <small>can reply</small>
              <IconButton
                title="Remove from this chat"
                danger
                disabled={busyId === member.user_id}
                onClick={() => void remove(member)}
              >
                {busyId === member.user_id ? <Spinner /> : <UserMinus className="i i14" />}
              </IconButton>
            </PersonRow>
          ))}
        </section>
      )}
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
    </>
  )
}

/** Asks once more, because the link opens everything that was ever said in the chat. */
function LinkOffer({ isWorking, onCreate }: { isWorking: boolean; onCreate: () => Promise<void> }) {
  const reachesOthers = useAppStore((state) => state.serverOffers.otherComputers)
  const [isConfirming, setIsConfirming] = useState(false)
  return (
    <>
      <p>
        {reachesOthers
          ? "A link lets anyone with a Pelmora account join this chat, inside your team or outside it."
          : "A link lets whoever uses Pelmora on this computer join this chat."}{" "}
        They will be able to read <strong>every message already in it</strong> and reply.
      </p>
      {isConfirming ? (
        <div className="buttons">
          <Button size="sm" disabled={isWorking} onClick={() => void onCreate().then(() => setIsConfirming(false))}>
            {isWorking && <Spinner />} Yes, create the link
          </Button>
          <Button variant="subtle" size="sm" disabled={isWorking} onClick={() => setIsConfirming(false)}>
            Cancel
          </Button>
        </div>
      ) : (
        <div className="buttons">
          <Button variant="ghost" size="sm" onClick={() => setIsConfirming(true)}>
            Create link
          </Button>
        </div>
      )}
    </>
  )
}

function useMembers(docId: string | undefined) {
  const [members, setMembers] = useState<readonly DocumentShare[]>([])
  const [link, showLink] = useState<ShareLink | null>(null)
  const changes = useRef(0)

  const load = useCallback(async (id: string | undefined) => {
    if (!id) {
      setMembers([])
      showLink(null)
      return
    }
    const before = changes.current
    try {
      const { shares, link: loaded } = await listDocShares(id)
      setMembers(shares)
      // One that was made in the meantime is newer.
      if (changes.current === before) showLink(loaded ?? null)
    } catch {
      setMembers([])
    }
  }, [])
  useEffect(() => void load(docId), [docId, load])

  const setLink = (next: ShareLink) => {
    changes.current++
    showLink(next)
  }
  return { members, link, setLink, load }
}
