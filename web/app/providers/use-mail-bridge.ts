/*
 * Keeps the ports, security and certificate entered for a mail bridge as form state, and derives
 * settings from them on each render. The settings stay undefined until both ports and the
 * certificate are valid. The start values come from the bridge saved for the address's domain, if
 * there is one.
 */
import { useState } from 'react'
import type { ProviderSettings } from '../../../shared/accounts/session.ts'
import type { ImportedCertificate } from './CertificateField.tsx'
import { buildBridgeSettings, emailDomain, findSavedProvider, isPortText } from './provider-settings.ts'
import { savedCertificate } from './use-other-provider.ts'

export interface BridgeEndpoint {
  port: string
  security: 'starttls' | 'tls'
}

interface BridgeForm {
  domain: string
  imap: BridgeEndpoint
  smtp: BridgeEndpoint
  certificate?: ImportedCertificate
}

/** The form state for connecting to a mail bridge on this computer. */
export function useMailBridge(email: string) {
  const domain = emailDomain(email)
  const [form, setForm] = useState(() => initialForm(domain))
  // Sets state while rendering, which ends because both branches store the new domain. Without a
  // saved bridge for it, the entered values are kept.
  if (form.domain !== domain) setForm(savedBridge(domain) ? initialForm(domain) : { ...form, domain })
  const { imap, smtp, certificate } = form
  const toEndpoint = ({ port, security }: BridgeEndpoint) => ({ port: Number(port), security })
  const settings: ProviderSettings | undefined =
    isPortText(imap.port) && isPortText(smtp.port)
      ? buildBridgeSettings(toEndpoint(imap), toEndpoint(smtp), certificate?.text)
      : undefined
  return { ...form, settings, change: (changes: Partial<BridgeForm>) => setForm({ ...form, ...changes }) }
}

export type MailBridge = ReturnType<typeof useMailBridge>

/** Returns the settings of the bridge last used for addresses of the domain. */
export function savedBridge(domain: string): ProviderSettings | undefined {
  const saved = findSavedProvider(domain)
  return saved?.network === 'loopback' ? saved : undefined
}

function initialForm(domain: string): BridgeForm {
  const saved = savedBridge(domain)
  // Without a saved bridge, an undefined smtp falls back to saved?.imap, which is undefined too,
  // so the port is 1025 with starttls.
  const endpointFor = (port: number, savedEndpoint = saved?.imap): BridgeEndpoint => ({
    port: String(savedEndpoint?.port ?? port),
    security: savedEndpoint?.security ?? 'starttls',
  })
  return {
    domain,
    imap: endpointFor(1143),
    smtp: endpointFor(1025, saved?.smtp),
    certificate: savedCertificate(saved?.certificate),
  }
}
