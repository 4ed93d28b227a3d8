import { useState } from 'react'
import type { ProviderSettings } from '../../../shared/accounts/session.ts'
import type { ChosenCertificate } from './CertificateField.tsx'
import { buildBridgeSettings, emailDomain, findSavedProvider, isPortText } from './provider-settings.ts'
import { savedCertificate } from './use-other-provider.ts'

export interface Side {
  port: string
  security: 'starttls' | 'tls'
}

interface Form {
  domain: string
  imap: Side
  smtp: Side
  certificate?: ChosenCertificate
}

/** How the mail bridge on this computer is reached. */
export function useMailBridge(email: string) {
  const domain = emailDomain(email)
  const [form, setForm] = useState(() => formFor(domain))
  if (form.domain !== domain) setForm(savedBridge(domain) ? formFor(domain) : { ...form, domain })
  const { imap, smtp, certificate } = form
  const side = ({ port, security }: Side) => ({ port: Number(port), security })
  const settings: ProviderSettings | undefined =
    isPortText(imap.port) && isPortText(smtp.port)
      ? buildBridgeSettings(side(imap), side(smtp), certificate?.text)
      : undefined
  return { ...form, settings, change: (changes: Partial<Form>) => setForm({ ...form, ...changes }) }
}

export type MailBridge = ReturnType<typeof useMailBridge>

/** Settings of a bridge that was used for addresses of that domain. */
export function savedBridge(domain: string): ProviderSettings | undefined {
  const saved = findSavedProvider(domain)
  return saved?.network === 'loopback' ? saved : undefined
}

function formFor(domain: string): Form {
  const saved = savedBridge(domain)
  const side = (port: number, kept = saved?.imap): Side => ({
    port: String(kept?.port ?? port),
    security: kept?.security ?? 'starttls',
  })
  return {
    domain,
    imap: side(1143),
    smtp: side(1025, saved?.smtp),
    certificate: savedCertificate(saved?.certificate),
  }
}
