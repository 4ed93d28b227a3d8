/*
 * Turns an autoconfig XML document into at most one IMAP and one SMTP server that can be used,
 * plus a label to display. `parseDocument` streams the XML and collects servers as plain strings
 * without judging them; `parseAutoconfig` then filters these by port, encryption and host name.
 * The document comes from outside, so its size, depth, texts and number of servers are all
 * bounded, and malformed XML yields undefined instead of an error.
 */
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

export const MAX_DOCUMENT_LENGTH = 65_536
const MAX_DEPTH = 12
const MAX_TEXT_LENGTH = 1024
const MAX_SERVERS = 20
const MAX_LABEL_LENGTH = 60

/** The supported ports, and the encryption that each requires. */
const SUPPORTED_SECURITY: Record<'imap' | 'smtp', Record<string, string>> = {
  imap: { 993: 'SSL' },
  smtp: { 465: 'SSL', 587: 'STARTTLS' },
}

/**
 * Parses the settings that a domain publishes for mail programs. Returns undefined if none of the servers can be used.
 */
export function parseAutoconfig(document: string, domain: string): PublishedSettings | undefined {
  // Entity definitions could expand to any size.
  if (document.length > MAX_DOCUMENT_LENGTH || /<!(?:DOCTYPE|ENTITY)/i.test(document)) return undefined
  const published = parseDocument(document)
  if (!published) return undefined
  // The first suitable server in document order wins. Port 993 with `ssl` passes; port 143 isn't
  // in the table and a missing port isn't either, so both are dropped.
  const serverOf = (type: 'imap' | 'smtp') =>
    published.servers
      .filter((server) => server.type === type && server.incoming === (type === 'imap'))
      .filter(({ port = '', socketType = '' }) => SUPPORTED_SECURITY[type][port] === socketType.toUpperCase())
      .map(({ hostname, port }) => ({
        host: cleanHost(hostname?.replace(/%EMAILDOMAIN%/gi, domain)),
        port: Number(port),
      }))
      .find(({ host }) => isPublicHostName(host))
  const [imap, smtp] = [serverOf('imap'), serverOf('smtp')]
  return imap || smtp ? { imap, smtp, label: cleanLabel(published.name) } : undefined
}

function parseDocument(document: string): { servers: PublishedServer[]; name: string } | undefined {
  const parser = new SaxesParser()
  const path: string[] = []
  const servers: PublishedServer[] = []
  let server: PublishedServer | undefined
  let name: string | undefined
  let text = ''

  parser.on('opentag', ({ name: tag, attributes }) => {
    path.push(tag)
    text = ''
    // Throwing from the handler ends the parsing at once; the `catch` below turns it into
    // undefined.
    if (path.length > MAX_DEPTH) throw new Error('Too deep')
    if (path.length === 3 && path[1] === 'emailProvider' && /^(?:incoming|outgoing)Server$/.test(tag))
      server = { incoming: tag === 'incomingServer', type: (attributes.type ?? '').toLowerCase() }
  })
  const addText = (chunk: string) => {
    if (text.length < MAX_TEXT_LENGTH) text += chunk
  }
  parser.on('text', addText)
  parser.on('cdata', addText)
  parser.on('closetag', ({ name: tag }) => {
    const value = text.trim()
    // `path` still includes the tag being closed, so length 4 means a direct child of a server
    // element. If a tag is repeated, its first value counts, even an empty one.
    if (server && path.length === 4 && (tag === 'hostname' || tag === 'port' || tag === 'socketType'))
      server[tag] ??= value
    if (path.length === 3 && path[1] === 'emailProvider') {
      if (tag === 'displayName') name ??= value
      if (server && servers.length < MAX_SERVERS) servers.push(server)
      // Without this, the next element closed at this level, such as `displayName`, would add the
      // same server again.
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
  // `Array.from` splits by code points, so the cut can't halve a surrogate pair.
  return Array.from(clean.trim()).slice(0, MAX_LABEL_LENGTH).join('')
}
