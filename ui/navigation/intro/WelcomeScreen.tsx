import "./intro.css"
import { useEffect, useRef, useState } from "react"
import { BrandLogo } from "../../kit/brand/Brand.tsx"
import { Button, cx, Notice } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { WELCOME_MESSAGE } from "./conciergePrompt.ts"
import { useWelcomeConversation } from "./useWelcomeConversation.ts"
import { WelcomeInput } from "./WelcomeInput.tsx"
import { WelcomeSignInStage } from "./WelcomeSignInStage.tsx"
import { WelcomeSteps } from "./WelcomeSteps.tsx"

/** Meets a person at the first start, and again when the welcome is replayed. */
export function WelcomeScreen() {
  const stage = useAppStore((state) => state.introStage)
  useEffect(() => useAppStore.getState().beginIntro(), [])
  useEndWhenSignedIn()
  return stage === "signin" ? <WelcomeSignInStage /> : <Welcome />
}

/** Somebody who gets signed in on another way needs no introduction any more. */
function useEndWhenSignedIn(): void {
  const isSignedIn = useAppStore((state) => state.auth.status === "signedIn")
  const wasSignedIn = useRef(isSignedIn)
  useEffect(() => {
    const { introStage, endIntro } = useAppStore.getState()
    if (isSignedIn && !wasSignedIn.current) endIntro(introStage === "signin")
  }, [isSignedIn])
}

function Welcome() {
  const [hasBegun, setHasBegun] = useState(false)
  const conversation = useWelcomeConversation()
  const screen = useRef<HTMLElement>(null)
  const { endIntro, skipIntro } = useAppStore.getState()
  const leave = (end: () => void) => () => {
    conversation.cancel()
    end()
  }
  const begin = () => {
    // The pressed button goes. A screen reader would look for its next place itself, and not hear of the answer box.
    screen.current?.focus()
    setHasBegun(true)
    conversation.begin()
  }
  return (
    <main ref={screen} tabIndex={-1} className={cx("welcome", { leaving: conversation.status === "leaving" })}>
      {conversation.burst > 0 && <i key={conversation.burst} className="burst" aria-hidden="true" />}
      {hasBegun ? (
        <WelcomeChat conversation={conversation} onLeave={leave(skipIntro)} />
      ) : (
        <WelcomeHello begin={begin} leave={leave(() => endIntro(false))} />
      )}
    </main>
  )
}

function WelcomeHello({ begin, leave }: { begin: () => void; leave: () => void }) {
  const hasAccount = useAppStore((state) => state.account !== null)
  return (
    <section className="hello">
      <BrandLogo size={72} />
      <h1>{hasAccount ? "Run the welcome again" : "Welcome to Pelmora"}</h1>
      <p>
        {hasAccount
          ? "Re-pick your color, change what the assistant calls you, and take the tour again — this time through your own app. Your chats and documents stay exactly as they are."
          : "Two minutes, a few questions — the app takes your color, learns your work, then walks you through the real thing."}
      </p>
      <Button onClick={begin}>Let’s begin</Button>
      <Button variant="subtle" onClick={leave}>
        {hasAccount ? "Never mind — back to the app" : "I already have an account"}
      </Button>
    </section>
  )
}

interface WelcomeChatProps {
  conversation: ReturnType<typeof useWelcomeConversation>
  onLeave: () => void
}

const statusTexts = { preparing: "Preparing your tour…", leaving: "Opening Pelmora…" }

function WelcomeChat({ conversation, onLeave }: WelcomeChatProps) {
  const { reply, answer, step, isBusy, status, error, send, retry } = conversation
  const isGreeting = !answer && reply !== WELCOME_MESSAGE
  return (
    <section className="welcome-chat">
      <WelcomeSteps step={step} />
      <div className="welcome-talk">
        {answer && <p className="welcome-answer">{answer}</p>}
        <WelcomeReplyView text={reply} isBusy={isBusy} isGreeting={isGreeting} />
        {status && <p className="welcome-status">{statusTexts[status]}</p>}
        {error && (
          <Notice
            kind="bad"
            action={
              <>
                <Button variant="ghost" size="sm" onClick={retry}>
                  Try again
                </Button>
                <Button variant="subtle" size="sm" onClick={onLeave}>
                  Skip to sign in
                </Button>
              </>
            }
          >
            {error}
          </Notice>
        )}
      </div>
      {status !== "leaving" && <WelcomeInput step={step} isBusy={isBusy} onSend={send} />}
    </section>
  )
}

function WelcomeReplyView({ text, isBusy, isGreeting }: { text: string; isBusy: boolean; isGreeting: boolean }) {
  return (
    <>
      {/* A screen reader begins anew with each word that comes, so it gets the text when it is whole. */}
      <p className="unseen" role="status">
        {!isBusy && !isGreeting && text}
      </p>
      <article className="welcome-reply" aria-hidden={isBusy || isGreeting}>
        <header>
          <BrandLogo size={20} /> Pelmora
        </header>
        <p>
          {text}
          {isBusy && text && <i className="caret" />}
        </p>
        {isBusy && !text && <TypingDots />}
      </article>
    </>
  )
}

function TypingDots() {
  return (
    <span className="typing-dots">
      <i />
      <i />
      <i />
    </span>
  )
}
