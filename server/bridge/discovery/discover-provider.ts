import type { FoundProvider, HostAndPort } from '../../../shared/accounts/session.ts'
import type { OutsideTransport } from '../../http/outside-transport.ts'
import { isPublicHostName } from '../providers/host-names.ts'
import { addressDomain } from '../providers/other-provider.ts'
import {
  presetByDomain,
  presetByHost,
  providerGuide,
  unsupportedByDomain,
  unsupportedByHost,
} from '../providers/presets.ts'
import { type PublishedSettings, parseAutoconfig } from './autoconfig.ts'
import { fetchSmall } from './fetch-small.ts'
import { type ResolveSrv, srvServers, systemResolver } from './srv-records.ts'

/** The ways to what a domain publishes. */
export interface DiscoveryWays {
  resolveSrv?: ResolveSrv
  lookup?: OutsideTransport['lookup']
  fetchText?: (url: string) => Promise<string | undefined>
}

type Unsupported = NonNullable<ReturnType<typeof unsupportedByDomain>>

/** The mail servers that belong to an address. Nothing but its domain ever leaves this server, and nothing fails. */
export async function discoverProvider(email: string, ways: DiscoveryWays = {}): Promise<FoundProvider> {
  const domain = addressDomain(email)
  if (!domain) return { source: 'none' }
  const unsupported = unsupportedByDomain(domain)
  if (unsupported) return explained(unsupported)
  const preset = presetByDomain(domain)
  if (preset) {
    const { id: presetId, label, guide } = preset
    return { source: 'preset', presetId, label, guide, imap: place(preset.imap), smtp: place(preset.smtp) }
  }
  if (!isPublicHostName(domain)) return { source: 'none' }
  const { imap, smtp } = await srvServers(domain, ways.resolveSrv ?? systemResolver())
  const published = imap && smtp ? undefined : await autoconfig(domain, ways)
  if (!imap && !smtp && !published) return { source: 'none' }
  // What the domain publishes fills what its DNS records leave open.
  return described(imap || !published ? 'srv' : 'autoconfig', domain, {
    imap: imap ?? published?.imap,
    smtp: smtp ?? published?.smtp,
    label: published?.label ?? '',
  })
}

async function autoconfig(
  domain: string,
  { lookup, fetchText }: DiscoveryWays,
): Promise<PublishedSettings | undefined> {
  const fetchDocument = fetchText ?? ((url: string) => fetchSmall(url, { lookup }))
  const addresses = [
    `https://autoconfig.${domain}/mail/config-v1.1.xml`,
    `https://${domain}/.well-known/autoconfig/mail/config-v1.1.xml`,
  ]
  for (const address of addresses) {
    const document = await fetchDocument(address)
    const published = document === undefined ? undefined : parseAutoconfig(document, domain)
    if (published) return published
  }
  return undefined
}

function described(source: 'srv' | 'autoconfig', domain: string, found: PublishedSettings): FoundProvider {
  const { imap, smtp } = found
  const unsupported = unsupportedByHost((imap ?? smtp)!.host)
  if (unsupported) return explained(unsupported)
  const label = (imap && presetByHost(imap.host)?.label) || found.label || domain
  const guide = imap ? providerGuide({ imap: { ...imap, security: 'tls' } }) : 'other'
  return { source, label, guide, imap: imap ?? null, smtp: smtp ?? null }
}

function explained({ id, label, reason }: Unsupported): FoundProvider {
  return { source: 'unsupported', provider: id, label, reason }
}

function place({ host, port }: HostAndPort): HostAndPort {
  return { host, port }
}
