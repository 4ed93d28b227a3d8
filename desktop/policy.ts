import { createHash } from 'node:crypto'
import { PRESETS } from '../server/bridge/providers/presets.ts'

/** One person, on a computer of that person's own: every provider can be used, also one at home or on the computer. */
export const MAIL_PROVIDERS = {
  presets: 'all',
  other: { enabled: true, personal: { privateHosts: true, localBridge: true } },
} as const

const FEATURED = 4
const LONGEST_ADDRESS = 2048
const LONGEST_LINK = 8192

interface ProviderChoice {
  id: string
  label: string
  /** It stands on the first screen, not in a list. */
  featured: boolean
}

export function providerChoices(): ProviderChoice[] {
  return [
    ...PRESETS.map(({ id, label }, index) => ({ id, label, featured: index < FEATURED })),
    { id: 'other', label: 'Other mail provider', featured: true },
    { id: 'bridge', label: 'Proton Mail', featured: true },
  ]
}

/** Where a choice leads: to the sign-in for it. */
export function providerChoice(id: unknown): { id: string; next: string } | null {
  const choice = providerChoices().find((one) => one.id === id)
  return choice ? { id: choice.id, next: `/?connect=1&provider=${encodeURIComponent(choice.id)}` } : null
}

export interface OwnServer {
  id: string
  label: string
  sessionUrl: string
  allowedOrigins: string[]
  password: true
  drafts: true
  mailActions: true
  sending: true
}

/** The entry of a mail server whose address somebody has typed. */
export function connection(value: unknown): OwnServer {
  if (typeof value !== 'string' || value.length > LONGEST_ADDRESS)
    throw new Error('Enter your HTTPS mail server address.')
  const url = URL.parse(value.trim())
  if (!url) throw new Error('Enter a full address, such as https://mail.example.com.')
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash || value.includes('#'))
    throw new Error('Use an HTTPS address without credentials, query or fragment.')
  if (url.pathname === '/') url.pathname = '/.well-known/jmap'
  return {
    id: `server-${createHash('sha256').update(url.href).digest('hex').slice(0, 16)}`,
    label: url.hostname,
    sessionUrl: url.href,
    allowedOrigins: [url.origin],
    password: true,
    drafts: true,
    mailActions: true,
    sending: true,
  }
}

export function sameOrigin(value: string, origin: string): boolean {
  return URL.parse(value)?.origin === origin
}

/** A link that may be opened in the system's browser. */
export function externalUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > LONGEST_LINK || /[\p{Cc} ]/u.test(value)) return null
  const url = URL.parse(value)
  const isWeb = url?.protocol === 'https:' || url?.protocol === 'http:'
  return url && isWeb && !url.username && !url.password ? url.href : null
}
