import type { EventAttachment } from '../../../shared/calendar/calendar.ts'
import { type JsonObject, object, text, whole } from '../../../shared/lib/json.ts'
import { readOneWay } from '../../../shared/lib/plain-text.ts'
import type { ServerEntry } from '../../config-types.ts'

const FILE_RELATIONS = ['enclosure', 'attachment']
const OWN_FILES = '/dav/file/'
/** Where the mail server keeps a file that belongs to an event: the owner, the file's id, its name. */
const MANAGED = /^\/dav\/file\/[^/]+\/\.attachments\/([0-9a-f]{32})\/[^/]+$/

/** The files and web links of an event. */
export function eventAttachments({ links }: JsonObject, server: ServerEntry): EventAttachment[] {
  if (!object(links)) return []
  return Object.entries(links).flatMap(([id, link]) => {
    const url = object(link) ? fileUrl(link) : undefined
    return url ? [attachment(id, link as JsonObject, url, server)] : []
  })
}

function fileUrl({ href, rel }: JsonObject): URL | undefined {
  if (rel && !FILE_RELATIONS.includes(String(rel).toLowerCase())) return undefined
  const url = text(href) ? URL.parse(href) : null
  return url && ['https:', 'http:'].includes(url.protocol) ? url : undefined
}

function attachment(id: string, link: JsonObject, url: URL, server: ServerEntry): EventAttachment {
  const { title, contentType, size } = link
  const internal = server.allowedOrigins.includes(url.origin) && url.pathname.startsWith(OWN_FILES)
  return {
    id,
    name: readOneWay(text(title) && title.trim() ? title.trim() : fileName(url)).slice(0, 200),
    contentType: text(contentType) ? contentType.slice(0, 100) : '',
    size: whole(size) ? size : null,
    managedId: (internal && MANAGED.exec(url.pathname)?.[1]) || null,
    internal,
    url: internal ? null : url.href,
  }
}

function fileName({ pathname, hostname }: URL): string {
  const last = pathname.split('/').findLast((segment) => segment !== '')
  if (last === undefined) return hostname
  try {
    return decodeURIComponent(last)
  } catch {
    return last
  }
}
