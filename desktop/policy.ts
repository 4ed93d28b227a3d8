import { createHash } from 'node:crypto'
import { PRESETS } from '../server/bridge/providers/presets.ts'

/**
 * The application has only one user, on their own computer. So they can use any provider, including a mail server in
 * the local network and a bridge on the computer itself.
 */
export const MAIL_PROVIDERS = {
  presets: 'all',
  other: { enabled: true, personal: { privateHosts: true, localBridge: true } },
} as const

const FEATURED_COUNT = 4
const MAX_ADDRESS_LENGTH = 2048
const MAX_LINK_LENGTH = 8192

interface ProviderChoice {
  id: string
  label: string
  /** Whether the first screen shows it as a button, not only in the list. */
  featured: boolean
}

export function providerChoices(): ProviderChoice[] {
  return [
    ...PRESETS.map(({ id, label }, index) => ({ id, label, featured: index < FEATURED_COUNT })),
    { id: 'other', label: 'Other mail provider', featured: true },
    { id: 'bridge', label: 'Proton Mail', featured: true },
  ]
}

/** Returns a provider and the page where the user signs in to it. */
export function providerChoice(id: unknown): { id: string; next: string } | null {
  const choice = providerChoices().find((provider) => provider.id === id)
  return choice ? { id: choice.id, next: `/?connect=1&provider=${encodeURIComponent(choice.id)}` } : null
}

export interface CustomServer {
  id: string
  label: string
  sessionUrl: string
  allowedOrigins: string[]
  password: true
  drafts: true
  mailActions: true
  sending: true
}

/** Returns the configuration of a mail server from the address that the user has entered. */
export function connection(value: unknown): CustomServer {
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LENGTH)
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

/** Returns the address if it may be opened in the default browser, otherwise null. */
export function externalUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_LINK_LENGTH || /[\p{Cc} ]/u.test(value)) return null
  const url = URL.parse(value)
  const isWeb = url?.protocol === 'https:' || url?.protocol === 'http:'
  return url && isWeb && !url.username && !url.password ? url.href : null
}
