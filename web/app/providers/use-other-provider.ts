import { useRef, useState } from 'react'
import type { FoundProvider, HostAndPort, ProviderSettings } from '../../../shared/accounts/session.ts'
import { apiPostJson } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import type { ImportedCertificate } from './CertificateField.tsx'
import {
  buildProviderSettings,
  emailDomain,
  findSavedLogin,
  findSavedProvider,
  forgetSavedProvider,
  IMAP_PORT,
  type ProviderServers,
  SMTP_PORT,
} from './provider-settings.ts'

const LOOKUP_TIMEOUT_MS = 20_000

/** Where the displayed settings come from. */
type Origin = 'saved' | 'preset' | 'srv' | 'autoconfig' | 'none' | 'manual'

type Phase =
  | { name: 'ask' }
  | { name: 'searching' }
  | { name: 'failed'; message: string }
  | { name: 'unsupported'; label: string; reason: string }
  | { name: 'review'; origin: Origin; label: string }

interface ProviderForm {
  domain: string
  phase: Phase
  servers: Required<ProviderServers>
  /** Whether the user has edited the servers. */
  isEdited: boolean
  guide: string
  /** The user name at the provider, if the user has entered one. Empty if it is the email address. */
  login?: string
  isPrivate: boolean
  certificate?: ImportedCertificate
}

interface OtherProviderOptions {
  /** Whether servers on the home or office network are allowed. */
  privateHosts: boolean
  /** Called if the provider is in the server's list, with its id. */
  onPreset(serverId: string): void
  /** Defined if a mail bridge on this computer can be used. */
  onBridge?: () => void
}

const EMPTY_SERVERS = { imapHost: '', imapPort: IMAP_PORT, smtpHost: '', smtpPort: SMTP_PORT }

/** The form state for the mail servers of any provider: looked up, saved or entered manually. */
export function useOtherProvider(email: string, { privateHosts, onPreset, onBridge }: OtherProviderOptions) {
  const domain = emailDomain(email)
  const [form, setForm] = useState(() => initialForm(domain, privateHosts))
  const lookup = useRef(new AbortController())
  if (form.domain !== domain) {
    lookup.current.abort()
    // Servers that the user has entered are kept when the address changes, for example to fix a typo. Servers that were
    // looked up belong to the previous domain.
    const phase: Phase =
      form.phase.name === 'review' ? { name: 'review', origin: 'manual', label: domain } : { name: 'ask' }
    setForm(form.isEdited ? { ...form, domain, phase, guide: 'other' } : initialForm(domain, privateHosts))
  }
  const change = (changes: Partial<ProviderForm>) => setForm((current) => ({ ...current, ...changes }))

  const applyResult = (result: FoundProvider) => {
    if (result.source === 'unsupported') return change({ phase: { name: 'unsupported', ...result } })
    if (result.source === 'bridge') {
      if (onBridge) return onBridge()
      const reason = `${result.label} needs a mail bridge on your own computer.`
      return change({ phase: { name: 'unsupported', label: result.label, reason } })
    }
    if (result.source === 'none') {
      const phase: Phase = { name: 'review', origin: 'none', label: domain }
      return change({ phase, servers: EMPTY_SERVERS, isEdited: false, guide: 'other' })
    }
    if (result.source === 'preset' && result.serverId) return onPreset(result.serverId)
    const { source: origin, label, guide, imap, smtp } = result
    change({ phase: { name: 'review', origin, label }, servers: serversOf(imap, smtp), isEdited: false, guide })
  }
  const find = async () => {
    if (!domain) return change({ phase: { name: 'failed', message: 'Enter your full email address.' } })
    lookup.current.abort()
    lookup.current = new AbortController()
    const { signal } = lookup.current
    change({ phase: { name: 'searching' } })
    try {
      const result = await apiPostJson(
        'provider-discover',
        { email: email.trim() },
        undefined,
        signal,
        LOOKUP_TIMEOUT_MS,
      )
      if (!signal.aborted) applyResult(result)
    } catch (error) {
      const message = errorMessage(error, 'The settings could not be looked up.')
      if (!signal.aborted) change({ phase: { name: 'failed', message } })
    }
  }

  const login = form.login ?? findSavedLogin(email)
  return {
    ...form,
    login,
    settings: buildSettings({ ...form, login }, privateHosts),
    isReviewing: form.phase.name === 'review',
    find,
    lookUpAgain() {
      forgetSavedProvider(domain)
      change({ servers: EMPTY_SERVERS, isEdited: false })
      find()
    },
    /** Called when the user selects another server. The result of a pending lookup must not change that selection. */
    cancelLookup() {
      lookup.current.abort()
      if (form.phase.name === 'searching') change({ phase: { name: 'ask' } })
    },
    enterManually() {
      lookup.current.abort()
      change({ phase: { name: 'review', origin: 'manual', label: domain }, guide: 'other' })
    },
    changeServers: (servers: Partial<ProviderServers>) =>
      change({ servers: { ...form.servers, ...servers }, isEdited: true }),
    changeLogin: (login: string) => change({ login }),
    setPrivate: (isPrivate: boolean) => change({ isPrivate, ...(!isPrivate && { certificate: undefined }) }),
    setCertificate: (certificate?: ImportedCertificate) => change({ certificate }),
  }
}

export type OtherProvider = ReturnType<typeof useOtherProvider>

function initialForm(domain: string, privateHosts: boolean): ProviderForm {
  const saved = findSavedProvider(domain)
  const isUsable = saved?.network === undefined || (saved.network === 'private' && privateHosts)
  const empty: ProviderForm = {
    domain,
    phase: { name: 'ask' },
    servers: EMPTY_SERVERS,
    isEdited: false,
    guide: 'other',
    isPrivate: false,
  }
  if (!saved || !isUsable) return empty
  const { imap, smtp, network, certificate } = saved
  return {
    ...empty,
    phase: { name: 'review', origin: 'saved', label: domain },
    servers: serversOf(imap, smtp),
    isPrivate: network === 'private',
    certificate: savedCertificate(certificate),
  }
}

export function savedCertificate(certificate: string | undefined): ImportedCertificate | undefined {
  return certificate ? { text: certificate, name: 'saved on this device' } : undefined
}

function serversOf(imap: HostAndPort | null, smtp: HostAndPort | null): Required<ProviderServers> {
  return {
    imapHost: imap?.host ?? '',
    imapPort: imap?.port ?? IMAP_PORT,
    smtpHost: smtp?.host ?? '',
    smtpPort: smtp?.port ?? SMTP_PORT,
  }
}

function buildSettings(
  { phase, servers, login, isPrivate, certificate }: ProviderForm & { login: string },
  privateHosts: boolean,
): ProviderSettings | undefined {
  if (phase.name !== 'review') return undefined
  const network = { network: 'private', ...(certificate && { certificate: certificate.text }) } as const
  const name = login.trim()
  return buildProviderSettings(servers, { ...(name && { login: name }), ...(isPrivate && privateHosts && network) })
}
