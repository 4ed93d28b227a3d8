/*
 * Turns an email address into mail servers, trying the sources that need no network first. The
 * domain is compared with the unsupported providers and the presets, and a match ends the search.
 * Otherwise SRV records are read, and a published settings document is fetched for whatever they
 * leave out. The merged result passes through `toProvider`, which checks the host that was found
 * against the known providers once more.
 */
import type { FoundProvider, HostAndPort } from '../../../shared/accounts/session.ts'
import type { InternetTransport } from '../../http/internet-transport.ts'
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

/** Replacements for network requests. */
export interface DiscoveryOptions {
  resolveSrv?: ResolveSrv
  lookup?: InternetTransport['lookup']
  fetchText?: (url: string) => Promise<string | undefined>
}

type Unsupported = NonNullable<ReturnType<typeof unsupportedByDomain>>

/**
 * Finds the mail servers for an address. Only its domain is ever sent to other servers. Failures are treated as "not
 * found".
 */
export async function discoverProvider(email: string, options: DiscoveryOptions = {}): Promise<FoundProvider> {
  const domain = addressDomain(email)
  if (!domain) return { source: 'none' }
  const unsupported = unsupportedByDomain(domain)
  if (unsupported) return toUnsupported(unsupported)
  const preset = presetByDomain(domain)
  if (preset) {
    const { id: presetId, label, guide } = preset
    return { source: 'preset', presetId, label, guide, imap: hostAndPort(preset.imap), smtp: hostAndPort(preset.smtp) }
  }
  // A domain that is not a public host name ends here, before any DNS query or download is made
  // for it.
  if (!isPublicHostName(domain)) return { source: 'none' }
  const { imap, smtp } = await srvServers(domain, options.resolveSrv ?? systemResolver())
  // With both servers from DNS there is nothing left to complete, so the download is skipped.
  const published = imap && smtp ? undefined : await autoconfig(domain, options)
  if (!imap && !smtp && !published) return { source: 'none' }
  // The published settings complete the DNS records.
  return toProvider(imap || !published ? 'srv' : 'autoconfig', domain, {
    imap: imap ?? published?.imap,
    smtp: smtp ?? published?.smtp,
    label: published?.label ?? '',
  })
}

async function autoconfig(
  domain: string,
  { lookup, fetchText }: DiscoveryOptions,
): Promise<PublishedSettings | undefined> {
  const fetchDocument = fetchText ?? ((url: string) => fetchSmall(url, { lookup }))
  const addresses = [
    `https://autoconfig.${domain}/mail/config-v1.1.xml`,
    `https://${domain}/.well-known/autoconfig/mail/config-v1.1.xml`,
  ]
  // Tried one after the other: the second address is requested only if the first gives no usable
  // settings.
  for (const address of addresses) {
    const document = await fetchDocument(address)
    const published = document === undefined ? undefined : parseAutoconfig(document, domain)
    if (published) return published
  }
  return undefined
}

function toProvider(source: 'srv' | 'autoconfig', domain: string, settings: PublishedSettings): FoundProvider {
  const { imap, smtp } = settings
  // A firm's own domain may have its mail at an unsupported provider, which shows only in the
  // host: firm.com with an SRV record for outlook.office365.com ends as unsupported. The IMAP host
  // decides, and the SMTP host counts only without it.
  const unsupported = unsupportedByHost((imap ?? smtp)!.host)
  if (unsupported) return toUnsupported(unsupported)
  // `||` rather than `??`, as the label is an empty string without a document, and the domain has
  // to replace that, too.
  const label = (imap && presetByHost(imap.host)?.label) || settings.label || domain
  const guide = imap ? providerGuide({ imap: { ...imap, security: 'tls' } }) : 'other'
  return { source, label, guide, imap: imap ?? null, smtp: smtp ?? null }
}

function toUnsupported({ id, label, reason }: Unsupported): FoundProvider {
  return { source: 'unsupported', provider: id, label, reason }
}

/**
 * Copies just these two fields, so that nothing else a preset keeps for a server gets into the
 * result.
 */
function hostAndPort({ host, port }: HostAndPort): HostAndPort {
  return { host, port }
}
