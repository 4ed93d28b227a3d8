import type { ServerEntry } from '../../config-types.ts'
import { inDomains } from './host-names.ts'

interface PresetEndpoint {
  readonly host: string
  readonly port: number
  readonly savesSent?: true
}

/** A public mail provider, with the settings that it publishes for mail programs. */
interface Preset {
  readonly id: string
  readonly label: string
  readonly guide: string
  readonly imap: PresetEndpoint
  readonly smtp: PresetEndpoint
  /** The domains of its personal addresses. */
  readonly domains: readonly string[]
}

export const PRESETS: readonly Preset[] = [
  {
    id: 'gmail',
    label: 'Gmail',
    guide: 'gmail',
    imap: { host: 'imap.gmail.com', port: 993 },
    smtp: { host: 'smtp.gmail.com', port: 465, savesSent: true },
    domains: ['gmail.com', 'googlemail.com'],
  },
  {
    id: 'icloud',
    label: 'iCloud Mail',
    guide: 'icloud',
    imap: { host: 'imap.mail.me.com', port: 993 },
    smtp: { host: 'smtp.mail.me.com', port: 587 },
    domains: ['icloud.com', 'me.com', 'mac.com'],
  },
  {
    id: 'yahoo',
    label: 'Yahoo Mail',
    guide: 'yahoo',
    imap: { host: 'imap.mail.yahoo.com', port: 993 },
    smtp: { host: 'smtp.mail.yahoo.com', port: 465 },
    domains: ['yahoo.com', 'ymail.com', 'rocketmail.com'],
  },
  {
    id: 'fastmail',
    label: 'Fastmail',
    guide: 'fastmail',
    imap: { host: 'imap.fastmail.com', port: 993 },
    smtp: { host: 'smtp.fastmail.com', port: 465 },
    domains: ['fastmail.com', 'fastmail.fm'],
  },
  {
    id: 'zoho',
    label: 'Zoho Mail',
    guide: 'zoho',
    imap: { host: 'imap.zoho.com', port: 993 },
    smtp: { host: 'smtp.zoho.com', port: 465, savesSent: true },
    domains: ['zohomail.com'],
  },
  {
    id: 'zoho-pro',
    label: 'Zoho Mail (paid organization)',
    guide: 'zoho',
    imap: { host: 'imappro.zoho.com', port: 993 },
    smtp: { host: 'smtppro.zoho.com', port: 465, savesSent: true },
    domains: [],
  },
  {
    id: 'gmx',
    label: 'GMX (gmx.com)',
    guide: 'gmx',
    imap: { host: 'imap.gmx.com', port: 993 },
    smtp: { host: 'mail.gmx.com', port: 465 },
    domains: ['gmx.com', 'gmx.us'],
  },
  {
    id: 'gmx-net',
    label: 'GMX (gmx.net, gmx.de)',
    guide: 'gmx',
    imap: { host: 'imap.gmx.net', port: 993 },
    smtp: { host: 'mail.gmx.net', port: 465 },
    domains: ['gmx.net', 'gmx.de', 'gmx.at', 'gmx.ch'],
  },
  {
    id: 'mailcom',
    label: 'mail.com',
    guide: 'mailcom',
    imap: { host: 'imap.mail.com', port: 993 },
    smtp: { host: 'smtp.mail.com', port: 465 },
    domains: ['mail.com'],
  },
  {
    id: 'mailbox-org',
    label: 'mailbox.org',
    guide: 'mailboxorg',
    imap: { host: 'imap.mailbox.org', port: 993 },
    smtp: { host: 'smtp.mailbox.org', port: 465 },
    domains: ['mailbox.org'],
  },
  {
    id: 'posteo',
    label: 'Posteo',
    guide: 'posteo',
    imap: { host: 'posteo.de', port: 993 },
    smtp: { host: 'posteo.de', port: 465 },
    domains: ['posteo.de'],
  },
  {
    id: 'runbox',
    label: 'Runbox',
    guide: 'runbox',
    imap: { host: 'mail.runbox.com', port: 993 },
    smtp: { host: 'mail.runbox.com', port: 465 },
    domains: ['runbox.com'],
  },
]

/** The sign-in guides of the page. */
export const GUIDES: readonly string[] = [
  'gmail',
  'icloud',
  'yahoo',
  'fastmail',
  'zoho',
  'gmx',
  'mailcom',
  'mailboxorg',
  'posteo',
  'runbox',
  'outlook',
  'other',
]

/** A provider that is recognized only to explain why it can't be used. */
interface UnsupportedProvider {
  readonly id: string
  readonly label: string
  readonly domains: readonly string[]
  /** The domains of its mail servers. */
  readonly hosts: readonly string[]
  readonly reason: string
  /** It can be used with a bridge program on the user's own computer. */
  readonly desktopOnly?: true
}

const MICROSOFT: UnsupportedProvider = {
  id: 'microsoft',
  label: 'Outlook, Hotmail and Microsoft 365',
  domains: ['outlook.com', 'hotmail.com', 'live.com', 'msn.com'],
  hosts: ['outlook.com', 'hotmail.com', 'live.com', 'office365.com'],
  reason:
    'Outlook, Hotmail and Microsoft 365 need Sign in with Microsoft. Microsoft no longer accepts a password or an app password from mail apps, and Tavro does not have Sign in with Microsoft yet.',
}

export const UNSUPPORTED: readonly UnsupportedProvider[] = [
  MICROSOFT,
  {
    id: 'proton',
    label: 'Proton Mail',
    domains: ['proton.me', 'protonmail.com', 'protonmail.ch', 'pm.me'],
    hosts: ['proton.me', 'protonmail.com', 'protonmail.ch'],
    desktopOnly: true,
    reason:
      'Proton Mail only works with mail apps through Proton Bridge, which runs on your own computer. Hosted Tavro cannot reach it. Use the Tavro desktop app and choose Proton Mail there.',
  },
  {
    id: 'tuta',
    label: 'Tuta',
    domains: ['tuta.com', 'tutanota.com', 'tutanota.de', 'tutamail.com', 'tuta.io', 'keemail.me'],
    hosts: ['tuta.com', 'tutanota.com', 'tutanota.de'],
    reason: 'Tuta does not offer IMAP, so no other mail app can connect to it.',
  },
]

/** Other mail servers of known providers. */
const GUIDE_HOSTS: readonly [guide: string, domains: readonly string[]][] = [
  ['gmail', ['gmail.com', 'googlemail.com']],
  ['icloud', ['mail.me.com', 'mail.icloud.com']],
  ['yahoo', ['mail.yahoo.com']],
  ['fastmail', ['fastmail.com', 'messagingengine.com']],
  ['zoho', 'zoho.com zoho.eu zoho.in zoho.com.au zoho.jp zoho.com.cn zohocloud.ca zoho.sa zoho.uk zoho.ae'.split(' ')],
  ['gmx', ['gmx.com', 'gmx.net']],
  ['outlook', MICROSOFT.hosts],
]

export function presetById(id: string): Preset | undefined {
  return PRESETS.find((preset) => preset.id === id)
}

export function presetByDomain(domain: string): Preset | undefined {
  return PRESETS.find(({ domains }) => domains.includes(domain.toLowerCase()))
}

/** Returns the preset with this IMAP or SMTP server. */
export function presetByHost(host: string): Preset | undefined {
  const name = host.toLowerCase()
  return PRESETS.find(({ imap, smtp }) => imap.host === name || smtp.host === name)
}

export function unsupportedByDomain(domain: string): UnsupportedProvider | undefined {
  return UNSUPPORTED.find(({ domains }) => domains.includes(domain.toLowerCase()))
}

export function unsupportedByHost(host: string): UnsupportedProvider | undefined {
  return UNSUPPORTED.find(({ hosts }) => inDomains(host, hosts))
}

/** Returns a preset as an entry of the configuration. */
export function presetServer({ id, label, guide, imap, smtp }: Preset) {
  const features = { password: true, mailActions: true, drafts: true, sending: true }
  return { id, kind: 'imap', label, provider: guide, imap: { ...imap }, smtp: { ...smtp }, ...features } as const
}

/** Returns the sign-in guide for an IMAP provider. */
export function providerGuide({ provider, imap }: Pick<ServerEntry, 'provider' | 'imap'>): string {
  if (provider && GUIDES.includes(provider)) return provider
  return guideByHost(imap?.host ?? '')
}

/** Whether it is a known public provider, and not the operator's own IMAP server. */
export function isPublicProvider(server: Pick<ServerEntry, 'kind' | 'provider' | 'imap'>): boolean {
  return server.kind === 'imap' && providerGuide(server) !== 'other'
}

/** Whether a provider itself adds the messages submitted to this SMTP server to the Sent folder of this IMAP server. */
export function savesSentMessages(imapHost: string, smtpHost: string): boolean {
  const provider = guideByHost(imapHost)
  return (
    guideByHost(smtpHost) === provider &&
    PRESETS.some(({ guide, smtp }) => guide === provider && smtp.savesSent === true)
  )
}

function guideByHost(host: string): string {
  return presetByHost(host)?.guide ?? GUIDE_HOSTS.find(([, domains]) => inDomains(host, domains))?.[0] ?? 'other'
}
