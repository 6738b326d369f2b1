import "./firstRun.css"
import { Sparkles, X } from "lucide-react"
import { AppGlyph } from "../../kit/brand/AppGlyph.tsx"
import { Button, IconButton, Modal, useEscape } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { dueGreeting } from "./dueGreeting.ts"

/** Tells whoever has just signed in whom to ask. */
export function WelcomeOverlay() {
  const isOpen = useAppStore((state) => dueGreeting(state) === "welcome")
  const { dismissWelcome } = useAppStore.getState()
  const lookAround = () => dismissWelcome(false)
  useEscape(isOpen, lookAround)
  return (
    <Modal open={isOpen} onClose={lookAround} label="Welcome to Pelmora">
      <section className="dialog first-run">
        <header>
          <h2>Welcome to Pelmora</h2>
          <IconButton title="Close" onClick={lookAround}>
            <X className="i" />
          </IconButton>
        </header>
        <p>
          You don’t need to learn this app. Ask the assistant instead — it knows every part of Pelmora and will explain
          anything, show you what you can do with it, or just do the thing for you.
        </p>
        <div className="first-run-tip">
          <i className="tile-icon accent">
            <AppGlyph size={18} />
          </i>
          <div>
            <b>This button, top right of the window</b>
            <p>
              Opens and closes the assistant at any time. Ctrl{"\u00a0"}+{"\u00a0"}J does the same thing.
            </p>
          </div>
        </div>
        <div className="first-run-tip">
          <i className="tile-icon accent">
            <Sparkles className="i" />
          </i>
          <div>
            <b>Your chats are set to Auto</b>
            <p>
              Pelmora picks the right AI model and how hard it should think, for every message you send. You can change
              it whenever you want — the assistant will explain what the options mean.
            </p>
          </div>
        </div>
        <footer>
          <Button variant="subtle" onClick={lookAround}>
            I’ll look around first
          </Button>
          <Button data-autofocus onClick={() => dismissWelcome(true)}>
            Open the assistant
          </Button>
        </footer>
      </section>
    </Modal>
  )
}
