import { useRef, useState } from 'react'
import type { FoundProvider, HostAndPort, ProviderSettings } from '../../../shared/accounts/session.ts'
import { apiPostJson } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import type { ChosenCertificate } from './CertificateField.tsx'
import {
  buildProviderSettings,
  type ChosenServers,
  emailDomain,
  findSavedLogin,
  findSavedProvider,
  forgetSavedProvider,
  IMAP_PORT,
  SMTP_PORT,
} from './provider-settings.ts'

const LOOKUP_TIMEOUT = 20_000

/** Where the shown settings come from. */
type Origin = 'saved' | 'preset' | 'srv' | 'autoconfig' | 'none' | 'manual'

type Phase =
  | { name: 'ask' }
  | { name: 'searching' }
  | { name: 'failed'; message: string }
  | { name: 'unsupported'; label: string; reason: string }
  | { name: 'review'; origin: Origin; label: string }

interface Form {
  domain: string
  phase: Phase
  servers: Required<ChosenServers>
  /** The user has typed some of them. */
  typed: boolean
  guide: string
  /** The user name at the provider, once it was typed; empty where that is the address. */
  login?: string
  isPrivate: boolean
  certificate?: ChosenCertificate
}

interface OtherProviderOptions {
  /** A server on the home or office network can be named. */
  privateHosts: boolean
  /** What this server knows already by that id. */
  onPreset(serverId: string): void
  /** Present where a mail bridge on this computer can be used. */
  onBridge?: () => void
}

const NO_SERVERS = { imapHost: '', imapPort: IMAP_PORT, smtpHost: '', smtpPort: SMTP_PORT }

/** The mail servers of the provider behind an address: looked up, remembered or typed. */
export function useOtherProvider(email: string, { privateHosts, onPreset, onBridge }: OtherProviderOptions) {
  const domain = emailDomain(email)
  const [form, setForm] = useState(() => formFor(domain, privateHosts))
  const lookup = useRef(new AbortController())
  if (form.domain !== domain) {
    lookup.current.abort()
    // Who corrects a letter of the address must not type the servers again. What was found belonged to the other one.
    const phase: Phase =
      form.phase.name === 'review' ? { name: 'review', origin: 'manual', label: domain } : { name: 'ask' }
    setForm(form.typed ? { ...form, domain, phase, guide: 'other' } : formFor(domain, privateHosts))
  }
  const change = (changes: Partial<Form>) => setForm((before) => ({ ...before, ...changes }))

  const take = (found: FoundProvider) => {
    if (found.source === 'unsupported') return change({ phase: { name: 'unsupported', ...found } })
    if (found.source === 'bridge') {
      if (onBridge) return onBridge()
      const reason = `${found.label} needs a mail bridge on your own computer.`
      return change({ phase: { name: 'unsupported', label: found.label, reason } })
    }
    if (found.source === 'none') {
      const phase: Phase = { name: 'review', origin: 'none', label: domain }
      return change({ phase, servers: NO_SERVERS, typed: false, guide: 'other' })
    }
    if (found.source === 'preset' && found.serverId) return onPreset(found.serverId)
    const { source: origin, label, guide, imap, smtp } = found
    change({ phase: { name: 'review', origin, label }, servers: serversOf(imap, smtp), typed: false, guide })
  }
  const find = async () => {
    if (!domain) return change({ phase: { name: 'failed', message: 'Enter your full email address.' } })
    lookup.current.abort()
    lookup.current = new AbortController()
    const { signal } = lookup.current
    change({ phase: { name: 'searching' } })
    try {
      const found = await apiPostJson('provider-discover', { email: email.trim() }, undefined, signal, LOOKUP_TIMEOUT)
      if (!signal.aborted) take(found)
    } catch (error) {
      const message = errorMessage(error, 'The settings could not be looked up.')
      if (!signal.aborted) change({ phase: { name: 'failed', message } })
    }
  }

  const login = form.login ?? findSavedLogin(email)
  return {
    ...form,
    login,
    settings: settingsOf({ ...form, login }, privateHosts),
    reviewing: form.phase.name === 'review',
    find,
    findAgain() {
      forgetSavedProvider(domain)
      change({ servers: NO_SERVERS, typed: false })
      find()
    },
    /** Another way to the mail was chosen: what is found now must not lead away from that. */
    leave() {
      lookup.current.abort()
      if (form.phase.name === 'searching') change({ phase: { name: 'ask' } })
    },
    enterByHand() {
      lookup.current.abort()
      change({ phase: { name: 'review', origin: 'manual', label: domain }, guide: 'other' })
    },
    changeServers: (servers: Partial<ChosenServers>) =>
      change({ servers: { ...form.servers, ...servers }, typed: true }),
    changeLogin: (login: string) => change({ login }),
    choosePrivate: (isPrivate: boolean) => change({ isPrivate, ...(!isPrivate && { certificate: undefined }) }),
    chooseCertificate: (certificate?: ChosenCertificate) => change({ certificate }),
  }
}

export type OtherProvider = ReturnType<typeof useOtherProvider>

function formFor(domain: string, privateHosts: boolean): Form {
  const found = findSavedProvider(domain)
  const isUsable = found?.network === undefined || (found.network === 'private' && privateHosts)
  const empty: Form = {
    domain,
    phase: { name: 'ask' },
    servers: NO_SERVERS,
    typed: false,
    guide: 'other',
    isPrivate: false,
  }
  if (!found || !isUsable) return empty
  const { imap, smtp, network, certificate } = found
  return {
    ...empty,
    phase: { name: 'review', origin: 'saved', label: domain },
    servers: serversOf(imap, smtp),
    isPrivate: network === 'private',
    certificate: savedCertificate(certificate),
  }
}

export function savedCertificate(certificate: string | undefined): ChosenCertificate | undefined {
  return certificate ? { text: certificate, name: 'saved on this device' } : undefined
}

function serversOf(imap: HostAndPort | null, smtp: HostAndPort | null): Required<ChosenServers> {
  return {
    imapHost: imap?.host ?? '',
    imapPort: imap?.port ?? IMAP_PORT,
    smtpHost: smtp?.host ?? '',
    smtpPort: smtp?.port ?? SMTP_PORT,
  }
}

function settingsOf(
  { phase, servers, login, isPrivate, certificate }: Form & { login: string },
  privateHosts: boolean,
): ProviderSettings | undefined {
  if (phase.name !== 'review') return undefined
  const network = { network: 'private', ...(certificate && { certificate: certificate.text }) } as const
  const name = login.trim()
  return buildProviderSettings(servers, { ...(name && { login: name }), ...(isPrivate && privateHosts && network) })
}
