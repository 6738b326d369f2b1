import type { AccountRecord } from "../records/account.ts"
import type { ServerCapabilities } from "../records/serverOffers.ts"
import { fullQuery, get, open, post, put, type ServerRequest, underTeam } from "./request.ts"

interface Transcript {
  readonly text: string
}

interface Clip {
  readonly audio: string
  readonly format?: string
  readonly language?: string | null
  readonly orgId?: string | null
}

export const account = {
  ssoLookup: (email: string) => open(get(`/v1/auth/sso/lookup${fullQuery({ email })}`)),
  me: () => get<AccountRecord>("/v1/me"),
  setInstructions: (instructions?: string) =>
    put<AccountRecord>("/v1/me/instructions", { instructions: instructions ?? "" }),
  mfaStatus: () => get("/v1/me/mfa"),
  mfaSetup: () => post("/v1/me/mfa/setup"),
  mfaEnable: (code: string) => post("/v1/me/mfa/enable", { code }),
  mfaDisable: (code: string, password?: string) => post("/v1/me/mfa/disable", { code, password: password ?? null }),
  resendVerification: (email: string) => open(post("/v1/auth/resend-verification", { email })),
  startPasswordReset: (email: string) => open(post("/v1/auth/reset-password/start", { email })),
  onboardingStatus: () => get("/v1/onboarding/status"),
  claimOnboarding: (task: string) => post("/v1/onboarding/claim", { task }),
  serverCapabilities: () => open(get<Partial<ServerCapabilities>>("/v1/capabilities")),
  trackEvents: (events?: readonly unknown[]) => post("/v1/telemetry/app", { events: events ?? [] }),
  transcribeAudio: ({ audio, format, language, orgId }: Clip): ServerRequest<Transcript> => ({
    ...underTeam(
      post<Transcript>("/v1/proxy/audio/transcriptions", {
        audio,
        format: format || "webm",
        language: language ?? null,
      }),
      orgId,
    ),
    // The server takes up to 60 s for a clip, and a long one needs time on a slow line.
    timeoutMs: 120_000,
  }),
}
