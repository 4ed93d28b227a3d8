/*
 * Turns the `links` of an event into the attachments shown to the user. Each link first has to
 * pass `fileUrl`, which checks its relation and address; `attachment` then decides from the parsed
 * URL whether the file lies on the mail server and derives its name.
 */
import type { EventAttachment } from '../../../shared/calendar/calendar.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { replaceBidiControls } from '../../../shared/lib/plain-text.ts'
import type { ServerEntry } from '../../config-types.ts'

const FILE_RELATIONS = ['enclosure', 'attachment']
const FILES_PATH = '/dav/file/'
/** The path of a file that the mail server keeps for an event: its owner, id and name. */
const MANAGED_FILE = /^\/dav\/file\/[^/]+\/\.attachments\/([0-9a-f]{32})\/[^/]+$/

/** The files and web links of an event. */
export function eventAttachments({ links }: JsonObject, server: ServerEntry): EventAttachment[] {
  if (!isObject(links)) return []
  return Object.entries(links).flatMap(([id, link]) => {
    const url = isObject(link) ? fileUrl(link) : undefined
    return url ? [attachment(id, link as JsonObject, url, server)] : []
  })
}

function fileUrl({ href, rel }: JsonObject): URL | undefined {
  // A link without a relation counts as a file. Case is ignored, so `Enclosure` passes, while
  // `alternate` is dropped.
  if (rel && !FILE_RELATIONS.includes(String(rel).toLowerCase())) return undefined
  const url = isNonEmptyString(href) ? URL.parse(href) : null
  return url && ['https:', 'http:'].includes(url.protocol) ? url : undefined
}

function attachment(id: string, link: JsonObject, url: URL, server: ServerEntry): EventAttachment {
  const { title, contentType, size } = link
  // Both tests are needed: another host can use the same path, and the mail server's origin has
  // other paths, too.
  const internal = server.allowedOrigins.includes(url.origin) && url.pathname.startsWith(FILES_PATH)
  return {
    id,
    name: replaceBidiControls(isNonEmptyString(title) && title.trim() ? title.trim() : fileName(url)).slice(0, 200),
    contentType: isNonEmptyString(contentType) ? contentType.slice(0, 100) : '',
    size: isWholeNumber(size) ? size : null,
    managedId: (internal && MANAGED_FILE.exec(url.pathname)?.[1]) || null,
    internal,
    url: internal ? null : url.href,
  }
}

function fileName({ pathname, hostname }: URL): string {
  // Empty segments are skipped, so `/a/b/` gives `b`, and a bare host gives its hostname.
  const last = pathname.split('/').findLast((segment) => segment !== '')
  if (last === undefined) return hostname
  try {
    return decodeURIComponent(last)
  } catch {
    // Malformed percent escapes make the decoding throw; the raw segment is used then.
    return last
  }
}
