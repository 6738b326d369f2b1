import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto"
import { renderSVG } from "uqr"
import { type Account, accountById, changeProfile, isPassword } from "../accounts.ts"
import { authenticatorCode, timeStep, toBase32 } from "../authenticatorCode.ts"
import { optionalText, text } from "../fields.ts"
import type { Call, Route } from "../http.ts"
import { refuse } from "../refusals.ts"
import type { Services } from "../services.ts"
import { startSession, tokenHash } from "../sessions.ts"

export const routes: readonly Route[] = [
  ["POST", "/v1/auth/mfa/verify", verify, "open"],
  ["GET", "/v1/me/mfa", status],
  ["POST", "/v1/me/mfa/setup", setUp],
  ["POST", "/v1/me/mfa/enable", enable],
  ["POST", "/v1/me/mfa/disable", disable],
]

const wrongCodesAllowed = 10
const recoveryCodeCount = 10
const wrongCode = "That code is not right. Codes change every 30 seconds."

/** Ends the first step of every sign-in: with tokens, or with a challenge when the account asks for a code. */
export function finishFirstStep(services: Services, account: Account): unknown {
  if (!account.profile.twoStep?.enabled) return startSession(services, account)
  return { mfa_required: true, mfa_token: services.challenges.issue({ account: account.id, wrongCodes: 0 }) }
}

function verify({ services, db, body }: Call): unknown {
  const token = text(body, "mfa_token")
  const challenge = services.challenges.get(token)
  const account = challenge && accountById(db, challenge.account)
  if (!account) return refuse(400, "This sign-in took too long. Start again with your password.")
  if (!takeCode(services, account, text(body, "code"))) {
    if (++challenge.wrongCodes >= wrongCodesAllowed) services.challenges.drop(token)
    return refuse(400, wrongCode)
  }
  services.challenges.drop(token)
  return startSession(services, account)
}

function status({ account }: Call): unknown {
  const { twoStep } = account.profile
  return twoStep?.enabled
    ? { enabled: true, recovery_codes_remaining: twoStep.recoveryCodes.length }
    : { enabled: false, recovery_codes_remaining: 0 }
}

function setUp({ services, db, account }: Call): unknown {
  if (account.profile.twoStep?.enabled) refuse(409, "Two-step verification is already on.")
  const secret = randomBytes(20)
  const twoStep = { secret: encrypt(secret, services.key), enabled: false, lastStep: 0, recoveryCodes: [] }
  changeProfile(db, account, { twoStep })
  const typed = toBase32(secret)
  const address = `otpauth://totp/Pelmora:${encodeURIComponent(account.email)}?secret=${typed}&issuer=Pelmora`
  return { secret: typed, qr_svg: renderSVG(address) }
}

function enable({ services, db, account, body }: Call): unknown {
  const { twoStep } = account.profile
  if (!twoStep || twoStep.enabled) return refuse(409, "Start the setup again.")
  const step = stepOfCode(services, twoStep.secret, text(body, "code")) ?? refuse(400, wrongCode)
  const codes = Array.from({ length: recoveryCodeCount }, newRecoveryCode)
  const recoveryCodes = codes.map((code) => tokenHash(plain(code)))
  changeProfile(db, account, { twoStep: { ...twoStep, enabled: true, lastStep: step, recoveryCodes } })
  return { recovery_codes: codes }
}

async function disable({ services, db, account, body }: Call): Promise<void> {
  const isRight = account.profile.password === null || (await isPassword(optionalText(body, "password") ?? "", account))
  if (!isRight) refuse(400, "That password is not right.")
  db.transaction(() => {
    if (!takeCode(services, accountById(db, account.id)!, text(body, "code"))) refuse(400, wrongCode)
    changeProfile(db, account, { twoStep: null })
  })
}

/** True for a code of the authenticator or a recovery code. Either is then used up. */
function takeCode(services: Services, account: Account, code: string): boolean {
  const { twoStep } = account.profile
  if (!twoStep) return false
  const hash = tokenHash(plain(code))
  if (twoStep.recoveryCodes.includes(hash)) {
    const recoveryCodes = twoStep.recoveryCodes.filter((stored) => stored !== hash)
    changeProfile(services.db, account, { twoStep: { ...twoStep, recoveryCodes } })
    return true
  }
  const step = stepOfCode(services, twoStep.secret, code)
  if (step === null || step <= twoStep.lastStep) return false
  changeProfile(services.db, account, { twoStep: { ...twoStep, lastStep: step } })
  return true
}

/** The time step that a code belongs to; one step early or late still counts. */
function stepOfCode(services: Services, secret: string, code: string): number | null {
  const now = timeStep(services.now())
  const bytes = decrypt(secret, services.key)
  return [now, now - 1, now + 1].find((step) => authenticatorCode(bytes, step) === plain(code)) ?? null
}

const plain = (code: string): string => code.toUpperCase().replace(/[^A-Z0-9]/g, "")

const newRecoveryCode = (): string =>
  toBase32(randomBytes(10))
    .toLowerCase()
    .replace(/^(.{5})(.{5}).*$/, "$1-$2")

const cipherKey = (key: string): Buffer => createHash("sha256").update(key).digest()

function encrypt(bytes: Buffer, key: string): string {
  const start = randomBytes(12)
  const cipher = createCipheriv("aes-256-gcm", cipherKey(key), start)
  const hidden = Buffer.concat([cipher.update(bytes), cipher.final()])
  return Buffer.concat([start, cipher.getAuthTag(), hidden]).toString("base64")
}

function decrypt(text: string, key: string): Buffer {
  const bytes = Buffer.from(text, "base64")
  const decipher = createDecipheriv("aes-256-gcm", cipherKey(key), bytes.subarray(0, 12))
  decipher.setAuthTag(bytes.subarray(12, 28))
  return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()])
}
