import { asObject, isObject, isWholeNumber, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import {
  BACKUP_INDEX_BYTES,
  BACKUP_MAILBOX_LIMIT,
  BACKUP_MESSAGE_LIMIT,
  type BackupMessage,
  type BackupScope,
  type MailBackup,
  NO_CHECKSUM,
  toUtcTime,
  validateMailBackup,
} from '../../../shared/mail/mail-backup.ts'
import type { ExportScope } from '../../../shared/mail/mail-transfer.ts'
import type { Manifest } from '../../http/export-tickets.ts'
import { changesSince, isState } from '../../jmap/changes.ts'
import { isId } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { invalidResponse, orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { readSummaries } from '../reading/read-summaries.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import type { MessageFile, TransferMail } from './transfer-mail.ts'

const EXPORT_LIMIT = 500
const EMAIL_PROPERTIES = [...MESSAGE_FILE_PROPERTIES, 'mailboxIds', 'keywords', 'receivedAt']
const FOLDER_PROPERTIES = ['id', 'name', 'parentId', 'role', 'sortOrder', 'myRights']
const OLDEST_FIRST = [{ property: 'receivedAt', isAscending: true }]
/** So many messages are read twice at the end of a page. */
const OVERLAP = 10

/** All that an archive will hold, but for the checksums of its messages. */
export interface ExportManifest extends Manifest {
  files: MessageFile[]
  backup: MailBackup
  /** The length of the index, which is the same with any checksums. */
  indexBytes: number
}

/** Lists chosen messages, at most 500. */
export async function selectionManifest(mail: TransferMail, ids: unknown): Promise<ExportManifest> {
  const isSelection =
    Array.isArray(ids) &&
    isWholeNumber(ids.length, 1, EXPORT_LIMIT) &&
    ids.every(isId) &&
    new Set(ids).size === ids.length
  if (!isSelection) throw new Failure(400, 'INVALID_EXPORT', 'Select between 1 and 500 different messages per mailbox.')
  const list = new ExportList(mail, 3, 'Select fewer messages for this export.')
  const emails = orderByIds(ids, await readSummaries(mail.call, ids, EMAIL_PROPERTIES))
  if (emails.length < ids.length) mail.file(undefined)
  for (const email of emails) list.put(email)
  return list.manifest(await folderCatalog(mail), { kind: 'selection' }, [])
}

/** Lists a folder or a whole account, with all that came, went or was changed until the list was complete. */
export async function scopeManifest(mail: TransferMail, given: unknown, signal: AbortSignal): Promise<ExportManifest> {
  const scope = exportScope(given)
  const mailboxId = scope.kind === 'folder' ? scope.mailboxId : undefined
  if (mailboxId !== undefined && !isReadable((await folderCatalog(mail)).get(mailboxId))) throw folderGone()

  const list = new ExportList(mail, 6, 'Choose a smaller folder for this export.')
  const since = await mail.state()
  await readScope(mail, list, mailboxId, signal)
  await catchUp(mail, list, since, mailboxId)
  const folders = await folderCatalog(mail)
  if (mailboxId !== undefined && !isReadable(folders.get(mailboxId))) throw folderGone()
  const included = [...folders].filter(([id, folder]) => (mailboxId ? id === mailboxId : isReadable(folder)))
  return list.manifest(
    folders,
    scope,
    included.map(([id]) => id),
  )
}

/** Reads page after page. Each begins with what the one before had, so that none is passed over when others leave. */
async function readScope(
  mail: TransferMail,
  list: ExportList,
  mailboxId: string | undefined,
  signal: AbortSignal,
): Promise<void> {
  const filter = mailboxId === undefined ? undefined : { inMailbox: mailboxId }
  const limit = maxObjectsPerCall(mail.connection)
  const overlap = Math.min(OVERLAP, Math.floor(limit / 2))
  const incomplete = () => invalidResponse('The server did not return a complete export list.')
  for (let position = 0; ; ) {
    signal.throwIfAborted()
    const { ids, total, emails } = await mail.page(
      { filter, sort: OLDEST_FIRST, position, limit },
      EMAIL_PROPERTIES,
      incomplete,
    )
    if (total > BACKUP_MESSAGE_LIMIT)
      throw new Failure(
        400,
        'EXPORT_TOO_LARGE',
        'This export exceeds 100,000 messages. Export individual folders instead.',
      )
    if (position > 0 && !list.has(ids[0])) {
      position = Math.max(0, position - limit)
      continue
    }
    if (ids.length === 0 && total > 0) throw invalidResponse('The server stopped before the export list was complete.')
    for (const email of emails) list.put(email)
    if (position + ids.length >= total) return
    position += ids.length - overlap
  }
}

/** Takes in what others changed while the list was read. */
async function catchUp(
  mail: TransferMail,
  list: ExportList,
  from: unknown,
  mailboxId: string | undefined,
): Promise<void> {
  const most = maxObjectsPerCall(mail.connection)
  const changed = () => exportChanged('Mail changed while preparing the export. Prepare it again for a complete copy.')
  for (let since = from; since !== (await mail.state()); ) {
    const changes = isState(since) ? await changesSince(mail.call, 'Email', { since, max: most }, changed) : undefined
    if (!changes) throw changed()
    const touched = [...changes.created, ...changes.updated]
    const emails = await readSummaries(mail.call, touched, EMAIL_PROPERTIES)
    for (const id of [...touched, ...changes.destroyed]) list.remove(id)
    for (const email of emails)
      if (mailboxId === undefined || trueKeys(email.mailboxIds).includes(mailboxId)) list.put(email)
    since = changes.newState
    if (!changes.hasMoreChanges) return
  }
}

function exportScope(given: unknown): ExportScope {
  const { kind, mailboxId } = asObject(given)
  if (kind === 'account' && mailboxId === undefined) return { kind }
  if (kind === 'folder' && isId(mailboxId)) return { kind, mailboxId }
  throw new Failure(400, 'INVALID_EXPORT', 'Choose an account or a folder to export.')
}

/** Other programs may put a tab or a line break into the name of a folder, which no archive can hold. */
function archivedName(name: unknown): unknown {
  return typeof name === 'string' ? name.replace(/\p{Cc}/gu, ' ') : name
}

async function folderCatalog(mail: TransferMail): Promise<Map<string, JsonObject>> {
  const { list } = await mail.call('Mailbox/get', { ids: null, properties: FOLDER_PROPERTIES })
  const all = Array.isArray(list) ? list.filter(isObject) : []
  const listed = new Set(all.map(({ id }) => id))
  const folders = new Map(
    all.map((folder) => {
      // A shared folder can lie in one that is not shared.
      const parentId = listed.has(folder.parentId) ? folder.parentId : null
      return [String(folder.id), { ...folder, name: archivedName(folder.name), parentId }]
    }),
  )
  const isWhole = Array.isArray(list) && list.length <= BACKUP_MAILBOX_LIMIT && folders.size === list.length
  if (!isWhole) throw new Failure(502, 'EXPORT_UNAVAILABLE', 'The folder list could not be confirmed.')
  return folders
}

/** The messages of an export in their order. */
class ExportList {
  readonly #mail: TransferMail
  readonly #digits: number
  readonly #tooLarge: string
  readonly #files = new Map<string, MessageFile>()
  readonly #messages = new Map<string, BackupMessage>()
  readonly #lists = new Map<string, string[]>()
  #bytes = 0
  #count = 0

  constructor(mail: TransferMail, digits: number, tooLarge: string) {
    this.#mail = mail
    this.#digits = digits
    this.#tooLarge = tooLarge
  }

  has(id: string | undefined): boolean {
    return id !== undefined && this.#files.has(id)
  }

  put(email: JsonObject): void {
    const file = this.#mail.file(email)
    const { id, blobId, size } = file
    if (this.#files.has(id)) return
    const name = `${String(++this.#count).padStart(this.#digits, '0')} - ${file.name}`
    this.#files.set(id, { id, blobId, size, name })
    const { mailboxIds, keywords, ...message } = backupMessage(email, name, size)
    // In a great mailbox thousands of messages lie in the same folders and have the same marks.
    this.#messages.set(id, { ...message, mailboxIds: this.#shared(mailboxIds), keywords: this.#shared(keywords) })
    this.#bytes += size
    if (!isWholeNumber(this.#bytes)) throw new Failure(400, 'EXPORT_TOO_LARGE', this.#tooLarge)
  }

  remove(id: string): void {
    this.#bytes -= this.#files.get(id)?.size ?? 0
    this.#files.delete(id)
    this.#messages.delete(id)
  }

  #shared(list: string[]): string[] {
    const key = list.join('\n')
    const known = this.#lists.get(key) ?? list
    this.#lists.set(key, known)
    return known
  }

  #foldersWith(included: string[]): Set<string> {
    const ids = new Set(included)
    for (const { mailboxIds } of this.#messages.values()) for (const id of mailboxIds) ids.add(id)
    return ids
  }

  /** Somebody else's message can lie in folders that are not shared, too. */
  #keepWithin(folders: Map<string, JsonObject>): void {
    const known = new Map([...this.#lists.values()].map((list) => [list, list.filter((id) => folders.has(id))]))
    for (const message of this.#messages.values()) {
      message.mailboxIds = known.get(message.mailboxIds)!
      if (message.mailboxIds.length === 0)
        throw exportChanged('A message folder is unavailable. Prepare the export again.')
    }
  }

  manifest(folders: Map<string, JsonObject>, scope: BackupScope, included: string[]): ExportManifest {
    this.#keepWithin(folders)
    const backup = validated({
      format: 'tavro-mail-backup',
      version: 1,
      createdAt: toUtcTime(Date.now()),
      scope,
      mailboxes: withParents(folders, this.#foldersWith(included)),
      messages: [...this.#messages.values()],
    })
    let indexBytes = 0
    for (const part of indexText(backup)) indexBytes += Buffer.byteLength(part)
    if (indexBytes > BACKUP_INDEX_BYTES)
      throw new Failure(
        400,
        'EXPORT_TOO_LARGE',
        'The folder and message index is too large. Export smaller folders instead.',
      )
    const { id: accountId } = this.#mail.account
    const kind = scope.kind === 'selection' ? '' : `${scope.kind}-`
    const name = `Tavro-${kind}${this.#files.size}-messages.zip`
    return { accountId, name, files: [...this.#files.values()], bytes: this.#bytes, backup, indexBytes }
  }
}

function backupMessage(email: JsonObject, entry: string, size: number): BackupMessage {
  const { mailboxIds, keywords, receivedAt } = email
  if (!isSet(mailboxIds) || !isSet(keywords))
    throw new Failure(502, 'EXPORT_UNAVAILABLE', 'A message has incomplete folder or flag metadata.')
  return {
    entry,
    size,
    sha256: NO_CHECKSUM,
    mailboxIds: Object.keys(mailboxIds),
    // Some servers keep the capitals of other programs' keywords, though they tell no two apart by them.
    keywords: [...new Set(Object.keys(keywords).map((keyword) => keyword.toLowerCase()))],
    receivedAt: keptDate(receivedAt),
  }
}

function isSet(value: unknown): value is JsonObject {
  return isObject(value) && Object.values(value).every((each) => each === true)
}

/** The main mail server moves every date before 1970 far beyond the year 9999. */
function keptDate(receivedAt: unknown): string {
  const date = String(receivedAt)
  return /^\+?\d{5,}-/.test(date) ? '1970-01-01T00:00:00Z' : date
}

/** The folders, each once, with all above them. */
function withParents(folders: Map<string, JsonObject>, taken: Set<string>): JsonObject[] {
  // What is added during the walk is walked, too.
  for (const id of taken) {
    const { parentId } = folders.get(id)!
    if (parentId !== null) taken.add(String(parentId))
  }
  return [...taken].map((id) => folders.get(id)!)
}

function validated(index: object): MailBackup {
  try {
    return validateMailBackup(index)
  } catch {
    throw new Failure(
      502,
      'EXPORT_UNAVAILABLE',
      'The server returned incomplete backup metadata. No partial backup was prepared.',
    )
  }
}

/** The index in its written form, piece by piece: that of a great account would take much memory as a whole. */
export function* indexText({ messages, ...head }: MailBackup, checksums?: string[]): Generator<string> {
  yield `${JSON.stringify(head).slice(0, -1)},"messages":[`
  for (const [index, message] of messages.entries()) {
    const text = JSON.stringify(checksums ? { ...message, sha256: checksums[index] } : message)
    yield index === 0 ? text : `,${text}`
  }
  yield ']}'
}

function isReadable(folder: unknown): boolean {
  return isObject(folder) && isObject(folder.myRights) && folder.myRights.mayReadItems === true
}

function folderGone(): Failure {
  return new Failure(403, 'EXPORT_UNAVAILABLE', 'This folder is no longer readable. Choose another folder.')
}

function exportChanged(message: string): Failure {
  return new Failure(409, 'EXPORT_CHANGED', message)
}
