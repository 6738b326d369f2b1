import type { ReactNode } from "react"
import { cx } from "../cx.ts"

interface LogoProps {
  size?: number
  className?: string | undefined
}

function drawn(units: number, mark: ReactNode) {
  return ({ size = 18, className }: LogoProps) => (
    <svg
      className={cx("logo", className)}
      width={size}
      height={size}
      viewBox={`0 0 ${units} ${units}`}
      aria-hidden="true"
    >
      {mark}
    </svg>
  )
}

const GmailLogo = drawn(
  48,
  <>
    <path fill="#4285F4" d="M4 16v20a3 3 0 0 0 3 3h6V22.5L4 16Z" />
    <path fill="#34A853" d="M35 22.5V39h6a3 3 0 0 0 3-3V16l-9 6.5Z" />
    <path fill="#FBBC04" d="M35 11v11.5l9-6.5v-3.2c0-3.6-4.1-5.6-7-3.5L35 11Z" />
    <path fill="#EA4335" d="M13 22.5V11l11 8 11-8v11.5l-11 8-11-8Z" />
    <path fill="#C5221F" d="M4 12.8V16l9 6.5V11l-2-1.7c-2.9-2.1-7-.1-7 3.5Z" />
  </>,
)

const GoogleCloudLogo = drawn(
  48,
  <>
    <path fill="#FFC107" d="M43.6 20.1H24v8h11.3A12 12 0 1 1 32 15l5.7-5.7A20 20 0 1 0 43.6 20.1Z" />
    <path fill="#FF3D00" d="m6.3 14.7 6.6 4.8A12 12 0 0 1 32 15l5.7-5.7A20 20 0 0 0 6.3 14.7Z" />
    <path fill="#4CAF50" d="M24 44c5.2 0 9.9-2 13.4-5.2l-6.2-5.2A12 12 0 0 1 12.7 28l-6.5 5A20 20 0 0 0 24 44Z" />
    <path
      fill="#1976D2"
      d="M43.6 20.1H24v8h11.3a12 12 0 0 1-4.1 5.5l6.2 5.2C37 39.2 44 34 44 24c0-1.3-.1-2.6-.4-3.9Z"
    />
  </>,
)

const SalesforceLogo = drawn(
  24,
  <g fill="#00A1E0">
    <circle cx="7.5" cy="12" r="4.8" />
    <circle cx="12" cy="8.8" r="4.8" />
    <circle cx="17" cy="11.5" r="4.5" />
    <rect x="3.5" y="11.5" width="17.5" height="6" rx="3" />
  </g>,
)

const Microsoft365Logo = drawn(
  24,
  <>
    <path fill="#F25022" d="M2.5 2.5h9v9h-9z" />
    <path fill="#7FBA00" d="M12.5 2.5h9v9h-9z" />
    <path fill="#00A4EF" d="M2.5 12.5h9v9h-9z" />
    <path fill="#FFB900" d="M12.5 12.5h9v9h-9z" />
  </>,
)

const GoogleWorkspaceLogo = drawn(
  24,
  <>
    <circle cx="12" cy="5.5" r="3.5" fill="#4285F4" />
    <circle cx="18.5" cy="12" r="3.5" fill="#EA4335" />
    <circle cx="12" cy="18.5" r="3.5" fill="#FBBC05" />
    <circle cx="5.5" cy="12" r="3.5" fill="#34A853" />
  </>,
)

const HubSpotLogo = drawn(
  24,
  <g fill="none" stroke="#FF7A59" strokeWidth={2.2} strokeLinecap="round">
    <circle cx="14.5" cy="14" r="4.4" />
    <path d="M14.5 9.6V5.5M10.9 11.6 5.5 7.2M11.4 17.1l-3 3" />
    <g fill="#FF7A59" stroke="none">
      <circle cx="14.5" cy="4.2" r="2.2" />
      <circle cx="4.6" cy="6.4" r="2.2" />
      <circle cx="7.6" cy="20.8" r="1.9" />
    </g>
  </g>,
)

const JiraLogo = drawn(
  24,
  <>
    <path fill="#2684FF" d="m12 2.5 8.5 8.5-3 3L12 8.5 6.5 14l-3-3L12 2.5Z" />
    <path fill="#4C9AFF" d="m12 11 7 7-3 3-4-4-4 4-3-3 7-7Z" />
  </>,
)

const DropboxLogo = drawn(
  24,
  <path
    fill="#0061FF"
    d="m6.8 3.5 5.2 3.4-5.2 3.4-5.3-3.4 5.3-3.4Zm10.4 0 5.3 3.4-5.3 3.4L12 6.9l5.2-3.4ZM12 12l5.2 3.4L12 18.8l-5.2-3.4L12 12Z"
  />,
)

/** Apps and connector tools whose mark is drawn here. */
export const BRAND_LOGO_COMPONENTS: ReadonlyMap<string, ReturnType<typeof drawn>> = new Map([
  ["gmail", GmailLogo],
  ["gcloud", GoogleCloudLogo],
  ["sf", SalesforceLogo],
  ["salesforce", SalesforceLogo],
  ["m365", Microsoft365Logo],
  ["gam", GoogleWorkspaceLogo],
  ["hubspot", HubSpotLogo],
  ["jira", JiraLogo],
  ["dropbox", DropboxLogo],
])
