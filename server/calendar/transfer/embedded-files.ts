import { applyOverride, mergeOverride, overridesOf, rootOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { CALENDAR_EXPORT_LIMIT } from '../conversion/calendar-file.ts'

const LARGEST_FILE = 8_388_608
const LONGEST_ID = 2048
const MEDIA_TYPE = /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/i

/** Puts the files of entries that lie on the mail server into the entries: elsewhere nobody could open them. */
export class EmbeddedFiles {
  readonly #connection: JmapConnection
  readonly #accountId: string
  readonly #known = new Map<string, Buffer>()
  #left = CALENDAR_EXPORT_LIMIT

  constructor(connection: JmapConnection, accountId: string) {
    this.#connection = connection
    this.#accountId = accountId
  }

  async entry(source: JsonObject): Promise<JsonObject> {
    const { recurrenceOverrides, ...single } = source
    const entry = (await this.#embedded(single)) as JsonObject
    if (!recurrenceOverrides) return entry
    const overrides: JsonObject = {}
    for (const [date, patch] of Object.entries(overridesOf(source))) {
      // A file can be named deep in a patch, so that only the whole member can take it.
      const members = Object.entries(patch).filter((member) => holdsBlob(Object.fromEntries([member])))
      const roots = [...new Set(members.map(([pointer]) => rootOf(pointer)))]
      const patched = roots.length > 0 ? applyOverride(single, patch) : {}
      const whole = Object.fromEntries(roots.map((name) => [name, patched[name] ?? null]))
      overrides[date] = roots.length > 0 ? mergeOverride(patch, (await this.#embedded(whole)) as JsonObject) : patch
    }
    return { ...entry, recurrenceOverrides: overrides }
  }

  async #embedded(value: unknown): Promise<unknown> {
    if (Array.isArray(value)) {
      const items: unknown[] = []
      for (const item of value) items.push(await this.#embedded(item))
      return items
    }
    if (!isObject(value)) return value
    const { blobId, ...others } = value
    const members = Object.hasOwn(value, 'blobId') ? { ...others, href: await this.#dataUri(blobId, value) } : value
    const result: JsonObject = {}
    for (const [name, member] of Object.entries(members)) result[name] = await this.#embedded(member)
    return result
  }

  async #dataUri(blobId: unknown, { contentType }: JsonObject): Promise<string> {
    if (!isNonEmptyString(blobId, LONGEST_ID) || !this.#connection.session.downloadUrl) throw unavailable()
    const type = MEDIA_TYPE.test(String(contentType)) ? String(contentType) : 'application/octet-stream'
    const bytes = this.#known.get(blobId) ?? (await this.#download(blobId, type))
    this.#known.set(blobId, bytes)
    return `data:${type};base64,${bytes.toString('base64')}`
  }

  async #download(blobId: string, type: string): Promise<Buffer> {
    if (this.#left <= 0) throw new Failure(413, 'CALENDAR_EXPORT_SIZE', 'Attachments exceed the 16 MiB export limit.')
    const blob = { accountId: this.#accountId, blobId, type, name: 'calendar-attachment' }
    try {
      const bytes = await downloadBlob(this.#connection, blob, { limit: Math.min(LARGEST_FILE, this.#left) })
      this.#left -= bytes.length
      return bytes
    } catch (error) {
      // The files of a shared calendar lie with its owner, who need not share them.
      if (error instanceof Failure && error.upstreamStatus === 403) throw unavailable()
      throw error
    }
  }
}

/** Whether a value names a file on the mail server, also by a pointer. */
export function holdsBlob(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(holdsBlob)
  if (!isObject(value)) return false
  return Object.entries(value).some(
    ([name, member]) => (/(^|\/)blobId$/.test(name) && Boolean(member)) || holdsBlob(member),
  )
}

const unavailable = () =>
  new Failure(422, 'CALENDAR_EXPORT_MEDIA', 'An event attachment cannot be downloaded from this server.')
