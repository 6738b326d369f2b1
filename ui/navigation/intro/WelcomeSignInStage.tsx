import { m } from "framer-motion"
import { BrandLogo } from "../../kit/brand/Brand.tsx"
import { views } from "../../shell/views.ts"
import { useAppStore } from "../../state/store.ts"

/** The end of the welcome for somebody without an account: the sign-in, under the closing words. */
export function WelcomeSignInStage() {
  const closing = useAppStore((state) => state.introClosing)
  return (
    <div className="sign-in-stage">
      <views.SignInScreen />
      {closing && (
        <m.p
          className="closing"
          initial={{ opacity: 0, y: -8 }}
          animate={{ opacity: 1, y: 0 }}
          transition={{ delay: 0.4, duration: 0.5 }}
        >
          <BrandLogo size={20} /> <span>{closing}</span>
        </m.p>
      )}
    </div>
  )
}
