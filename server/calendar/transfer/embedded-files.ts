/*
 * Replaces the `blobId` references in a calendar entry with data URIs, so that an exported file
 * carries its attachments itself. An entry is split into its series members and its exceptions,
 * both are walked recursively, and a reference found on the way is downloaded and put into `href`.
 * The downloads of one instance share a cache and a byte budget, which therefore cover the entries
 * passed to it together. `hasBlob` tells whether a value holds such a reference at all.
 */
import { applyOverride, mergeOverride, overridesOf, rootOf } from '../../../shared/calendar/calendar-overrides.ts'
import { isNonEmptyString, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { CALENDAR_EXPORT_LIMIT } from '../conversion/calendar-file.ts'

const MAX_FILE_BYTES = 8_388_608
const MAX_ID_LENGTH = 2048
const MEDIA_TYPE = /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/i

/** Embeds the files of entries that are stored on the mail server, since other programs cannot access them. */
export class EmbeddedFiles {
  readonly #connection: JmapConnection
  readonly #accountId: string
  /**
   * Filled after a download succeeds, so a failed file is requested again at its next reference.
   */
  readonly #downloads = new Map<string, Buffer>()
  #remainingBytes = CALENDAR_EXPORT_LIMIT

  constructor(connection: JmapConnection, accountId: string) {
    this.#connection = connection
    this.#accountId = accountId
  }

  async entry(source: JsonObject): Promise<JsonObject> {
    const { recurrenceOverrides, ...single } = source
    const entry = (await this.#embed(single)) as JsonObject
    if (!recurrenceOverrides) return entry
    const overrides: JsonObject = {}
    for (const [recurrenceId, patch] of Object.entries(overridesOf(source))) {
      // A pointer can refer to a file deep inside a member, which then has to be written as a whole.
      const members = Object.entries(patch).filter((member) => hasBlob(Object.fromEntries([member])))
      const roots = [...new Set(members.map(([pointer]) => rootOf(pointer)))]
      // With `links/b/blobId` in the patch, the root is `links`. The patch is applied to the
      // series first, so that `whole.links` also holds the links of the series that the patch does
      // not mention.
      const patched = roots.length > 0 ? applyOverride(single, patch) : {}
      const whole = Object.fromEntries(roots.map((name) => [name, patched[name] ?? null]))
      overrides[recurrenceId] =
        roots.length > 0 ? mergeOverride(patch, (await this.#embed(whole)) as JsonObject) : patch
    }
    return { ...entry, recurrenceOverrides: overrides }
  }

  async #embed(value: unknown): Promise<unknown> {
    if (Array.isArray(value)) {
      const items: unknown[] = []
      // One at a time, since parallel downloads would check the same remaining budget and miss
      // each other's cached files.
      for (const item of value) items.push(await this.#embed(item))
      return items
    }
    if (!isObject(value)) return value
    const { blobId, ...others } = value
    const members = Object.hasOwn(value, 'blobId') ? { ...others, href: await this.#dataUri(blobId, value) } : value
    const result: JsonObject = {}
    for (const [name, member] of Object.entries(members)) result[name] = await this.#embed(member)
    return result
  }

  async #dataUri(blobId: unknown, { contentType }: JsonObject): Promise<string> {
    if (!isNonEmptyString(blobId, MAX_ID_LENGTH) || !this.#connection.session.downloadUrl) throw unavailable()
    // A missing type becomes the string `undefined`, which has no slash and thus falls back too.
    const type = MEDIA_TYPE.test(String(contentType)) ? String(contentType) : 'application/octet-stream'
    const bytes = this.#downloads.get(blobId) ?? (await this.#download(blobId, type))
    this.#downloads.set(blobId, bytes)
    return `data:${type};base64,${bytes.toString('base64')}`
  }

  async #download(blobId: string, type: string): Promise<Buffer> {
    if (this.#remainingBytes <= 0)
      throw new Failure(413, 'CALENDAR_EXPORT_SIZE', 'Attachments exceed the 16 MiB export limit.')
    const blob = { accountId: this.#accountId, blobId, type, name: 'calendar-attachment' }
    try {
      const bytes = await downloadBlob(this.#connection, blob, {
        limit: Math.min(MAX_FILE_BYTES, this.#remainingBytes),
      })
      // Bytes are counted as downloaded, before base64 makes them a third longer; a cached file is
      // not counted again.
      this.#remainingBytes -= bytes.length
      return bytes
    } catch (error) {
      // The files of a shared calendar are stored in the account of its owner, who may not share them.
      if (error instanceof Failure && error.upstreamStatus === 403) throw unavailable()
      throw error
    }
  }
}

/** Whether a value refers to a file on the mail server, directly or by a JSON pointer. */
export function hasBlob(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(hasBlob)
  if (!isObject(value)) return false
  // `blobId` and `links/b/blobId` match, `myblobId` does not; an empty or null reference is
  // ignored.
  return Object.entries(value).some(
    ([name, member]) => (/(^|\/)blobId$/.test(name) && Boolean(member)) || hasBlob(member),
  )
}

const unavailable = () =>
  new Failure(422, 'CALENDAR_EXPORT_MEDIA', 'An event attachment cannot be downloaded from this server.')
