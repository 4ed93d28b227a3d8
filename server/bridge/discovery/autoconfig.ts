import { SaxesParser } from 'saxes'
import type { HostAndPort } from '../../../shared/accounts/session.ts'
import { isPublicHostName } from '../providers/host-names.ts'
import { cleanHost } from './srv-records.ts'

export interface PublishedSettings {
  imap?: HostAndPort
  smtp?: HostAndPort
  label: string
}

interface PublishedServer {
  incoming: boolean
  type: string
  hostname?: string
  port?: string
  socketType?: string
}

export const LONGEST_DOCUMENT = 65_536
const DEEPEST = 12
const LONGEST_TEXT = 1024
const MOST_SERVERS = 20
const LONGEST_LABEL = 60

/** Which ports are taken with which encryption. */
const TAKEN: Record<'imap' | 'smtp', Record<string, string>> = {
  imap: { 993: 'SSL' },
  smtp: { 465: 'SSL', 587: 'STARTTLS' },
}

/** The servers in the settings that a domain publishes for mail programs; nothing when none of them can be used. */
export function parseAutoconfig(document: string, domain: string): PublishedSettings | undefined {
  // Definitions in a document could make it grow without end.
  if (document.length > LONGEST_DOCUMENT || /<!(?:DOCTYPE|ENTITY)/i.test(document)) return undefined
  const published = read(document)
  if (!published) return undefined
  const serverOf = (type: 'imap' | 'smtp') =>
    published.servers
      .filter((server) => server.type === type && server.incoming === (type === 'imap'))
      .filter(({ port = '', socketType = '' }) => TAKEN[type][port] === socketType.toUpperCase())
      .map(({ hostname, port }) => ({
        host: cleanHost(hostname?.replace(/%EMAILDOMAIN%/gi, domain)),
        port: Number(port),
      }))
      .find(({ host }) => isPublicHostName(host))
  const [imap, smtp] = [serverOf('imap'), serverOf('smtp')]
  return imap || smtp ? { imap, smtp, label: cleanLabel(published.name) } : undefined
}

function read(document: string): { servers: PublishedServer[]; name: string } | undefined {
  const parser = new SaxesParser()
  const path: string[] = []
  const servers: PublishedServer[] = []
  let server: PublishedServer | undefined
  let name: string | undefined
  let text = ''

  parser.on('opentag', ({ name: tag, attributes }) => {
    path.push(tag)
    text = ''
    if (path.length > DEEPEST) throw new Error('Too deep')
    if (path.length === 3 && path[1] === 'emailProvider' && /^(?:incoming|outgoing)Server$/.test(tag))
      server = { incoming: tag === 'incomingServer', type: (attributes.type ?? '').toLowerCase() }
  })
  const read = (more: string) => {
    if (text.length < LONGEST_TEXT) text += more
  }
  parser.on('text', read)
  parser.on('cdata', read)
  parser.on('closetag', ({ name: tag }) => {
    const value = text.trim()
    if (server && path.length === 4 && (tag === 'hostname' || tag === 'port' || tag === 'socketType'))
      server[tag] ??= value
    if (path.length === 3 && path[1] === 'emailProvider') {
      if (tag === 'displayName') name ??= value
      if (server && servers.length < MOST_SERVERS) servers.push(server)
      server = undefined
    }
    path.pop()
    text = ''
  })
  try {
    parser.write(document).close()
    return { servers, name: name ?? '' }
  } catch {
    return undefined
  }
}

function cleanLabel(name: string): string {
  const clean = name.replace(/[^\p{L}\p{N} \s.,&()'-]/gu, '').replace(/\s+/g, ' ')
  return Array.from(clean.trim()).slice(0, LONGEST_LABEL).join('')
}
