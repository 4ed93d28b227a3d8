import { isObject, isWholeNumber, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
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
import { ALL_MAILBOX_IDS } from '../../bridge/reading/email-object.ts'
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
/** The number of messages at the end of a page that are read again with the next one. */
const OVERLAP = 10

/** Everything that an archive will contain, except the checksums of the messages. */
export interface ExportManifest extends Manifest {
  files: MessageFile[]
  backup: MailBackup
  /** The size of the index, which is the same for any checksums. */
  indexBytes: number
}

/** Lists up to 500 selected messages. */
export async function selectionManifest(mail: TransferMail, ids: unknown): Promise<ExportManifest> {
  const isSelection =
    Array.isArray(ids) &&
    isWholeNumber(ids.length, 1, EXPORT_LIMIT) &&
    ids.every(isId) &&
    new Set(ids).size === ids.length
  if (!isSelection) throw new Failure(400, 'INVALID_EXPORT', 'Select between 1 and 500 different messages per mailbox.')
  const list = new ExportList(mail, 3, 'Select fewer messages for this export.')
  const emails = orderByIds(ids, await readSummaries(mail.call, ids, emailProperties(mail)))
  if (emails.length < ids.length) mail.file(undefined)
  for (const email of emails) list.add(email)
  return list.manifest(await readFolders(mail), { kind: 'selection' }, [])
}

/**
 * Lists the messages of a folder or a whole account. Changes that others make before the list is complete are included.
 */
export async function scopeManifest(mail: TransferMail, input: unknown, signal: AbortSignal): Promise<ExportManifest> {
  const scope = exportScope(input)
  const mailboxId = scope.kind === 'folder' ? scope.mailboxId : undefined
  if (mailboxId !== undefined && !isReadable((await readFolders(mail)).get(mailboxId))) throw folderGone()

  const list = new ExportList(mail, 6, 'Choose a smaller folder for this export.', mailboxId)
  const since = await mail.state()
  await readScope(mail, list, mailboxId, signal)
  await applyChanges(mail, list, since, mailboxId)
  if (list.isIncomplete) throw mailChanged()
  const folders = await readFolders(mail)
  if (mailboxId !== undefined && !isReadable(folders.get(mailboxId))) throw folderGone()
  const included = [...folders].filter(([id, folder]) => (mailboxId ? id === mailboxId : isReadable(folder)))
  return list.manifest(
    folders,
    scope,
    included.map(([id]) => id),
  )
}

/**
 * Reads all messages page by page. The pages overlap, so that no message is skipped if others are removed meanwhile.
 */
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
      emailProperties(mail),
      incomplete,
    )
    if (total > BACKUP_MESSAGE_LIMIT)
      throw new Failure(
        400,
        'EXPORT_TOO_LARGE',
        'This export exceeds 100,000 messages. Export individual folders instead.',
      )
    if (position > 0 && !list.hasListed(ids[0])) {
      position = Math.max(0, position - limit)
      continue
    }
    const isRepeated = ids.length < limit && ids.every((id) => list.hasListed(id))
    list.expect(ids)
    for (const email of emails) list.add(email)
    if (position + ids.length >= total) return
    // If the index of the mail server is damaged, the total is too high.
    if (isRepeated) throw invalidResponse('The server stopped before the export list was complete.')
    position += ids.length - overlap
  }
}

/** Applies the changes that others have made while the list was read. */
async function applyChanges(
  mail: TransferMail,
  list: ExportList,
  initialState: unknown,
  mailboxId: string | undefined,
): Promise<void> {
  const max = maxObjectsPerCall(mail.connection)
  for (let since = initialState; since !== (await mail.state()); ) {
    const changes = isState(since) ? await changesSince(mail.call, 'Email', { since, max }, mailChanged) : undefined
    if (!changes) throw mailChanged()
    const changedIds = [...changes.created, ...changes.updated]
    const emails = await readSummaries(mail.call, changedIds, emailProperties(mail))
    for (const id of [...changedIds, ...changes.destroyed]) list.remove(id)
    for (const email of emails)
      if (mailboxId === undefined || trueKeys(email.mailboxIds).includes(mailboxId)) list.add(email)
    since = changes.newState
    if (!changes.hasMoreChanges) return
  }
}

/** The bridge also returns the folders of Gmail's labels. */
function emailProperties({ connection }: TransferMail): string[] {
  return connection.server.kind === 'imap' ? [...EMAIL_PROPERTIES, ALL_MAILBOX_IDS] : EMAIL_PROPERTIES
}

function exportScope(input: unknown): ExportScope {
  const { kind, mailboxId } = objectOf(input)
  if (kind === 'account' && mailboxId === undefined) return { kind }
  if (kind === 'folder' && isId(mailboxId)) return { kind, mailboxId }
  throw new Failure(400, 'INVALID_EXPORT', 'Choose an account or a folder to export.')
}

/** Replaces control characters in the name of a folder. Other programs may allow them, but backups don't. */
function replaceControlCharacters(name: unknown): unknown {
  return typeof name === 'string' ? name.replace(/\p{Cc}/gu, ' ') : name
}

async function readFolders(mail: TransferMail): Promise<Map<string, JsonObject>> {
  const { list } = await mail.call('Mailbox/get', { ids: null, properties: FOLDER_PROPERTIES })
  const all = Array.isArray(list) ? list.filter(isObject) : []
  const knownIds = new Set(all.map(({ id }) => id))
  const folders = new Map(
    all.map((folder) => {
      // A shared folder may be inside one that isn't shared.
      const parentId = knownIds.has(folder.parentId) ? folder.parentId : null
      return [String(folder.id), { ...folder, name: replaceControlCharacters(folder.name), parentId }]
    }),
  )
  const isComplete = Array.isArray(list) && list.length <= BACKUP_MAILBOX_LIMIT && folders.size === list.length
  if (!isComplete) throw new Failure(502, 'EXPORT_UNAVAILABLE', 'The folder list could not be confirmed.')
  return folders
}

/** Collects the messages of an export. */
class ExportList {
  readonly #mail: TransferMail
  readonly #digits: number
  readonly #tooLarge: string
  /** The exported folder, if it is only one. */
  readonly #folderId: string | undefined
  readonly #files = new Map<string, MessageFile>()
  readonly #missingIds = new Set<string>()
  readonly #messages = new Map<string, BackupMessage>()
  readonly #lists = new Map<string, string[]>()
  #bytes = 0
  #count = 0

  constructor(mail: TransferMail, digits: number, tooLarge: string, folderId?: string) {
    this.#mail = mail
    this.#digits = digits
    this.#tooLarge = tooLarge
    this.#folderId = folderId
  }

  /** Whether the mail server has listed a message before. */
  hasListed(id: string | undefined): boolean {
    return id !== undefined && (this.#files.has(id) || this.#missingIds.has(id))
  }

  /** Whether a message was listed that the mail server neither returned nor reported as deleted. */
  get isIncomplete(): boolean {
    return this.#missingIds.size > 0
  }

  expect(ids: string[]): void {
    for (const id of ids) if (!this.#files.has(id)) this.#missingIds.add(id)
  }

  add(email: JsonObject): void {
    const file = this.#mail.file(email)
    const { id, blobId, size } = file
    this.#missingIds.delete(id)
    if (this.#files.has(id)) return
    const name = `${String(++this.#count).padStart(this.#digits, '0')} - ${file.name}`
    this.#files.set(id, { id, blobId, size, name })
    const { mailboxIds, keywords, ...message } = backupMessage(email, name, size)
    const folderIds = new Set([this.#folderId ?? [], mailboxIds].flat())
    // Equal lists are only stored once, since thousands of messages can have the same folders and keywords.
    this.#messages.set(id, {
      ...message,
      mailboxIds: this.#reuseList([...folderIds]),
      keywords: this.#reuseList(keywords),
    })
    this.#bytes += size
    if (!isWholeNumber(this.#bytes)) throw new Failure(400, 'EXPORT_TOO_LARGE', this.#tooLarge)
  }

  remove(id: string): void {
    this.#missingIds.delete(id)
    this.#bytes -= this.#files.get(id)?.size ?? 0
    this.#files.delete(id)
    this.#messages.delete(id)
  }

  #reuseList(list: string[]): string[] {
    const key = list.join('\n')
    const existing = this.#lists.get(key) ?? list
    this.#lists.set(key, existing)
    return existing
  }

  #usedFolderIds(included: string[]): Set<string> {
    const ids = new Set(included)
    for (const { mailboxIds } of this.#messages.values()) for (const id of mailboxIds) ids.add(id)
    return ids
  }

  /** Removes unknown folders, since a shared message can also be in folders that aren't shared. */
  #removeUnknownFolders(folders: Map<string, JsonObject>): void {
    const knownFolderIds = new Map(
      [...this.#lists.values()].map((list) => [list, list.filter((id) => folders.has(id))]),
    )
    for (const message of this.#messages.values()) {
      message.mailboxIds = knownFolderIds.get(message.mailboxIds)!
      if (message.mailboxIds.length === 0)
        throw exportChanged('A message folder is unavailable. Prepare the export again.')
    }
  }

  manifest(folders: Map<string, JsonObject>, scope: BackupScope, included: string[]): ExportManifest {
    this.#removeUnknownFolders(folders)
    const backup = validate({
      format: 'tavro-mail-backup',
      version: 1,
      createdAt: toUtcTime(Date.now()),
      scope,
      mailboxes: withParents(folders, this.#usedFolderIds(included)),
      messages: [...this.#messages.values()],
    })
    let indexBytes = 0
    for (const part of serializeIndex(backup)) indexBytes += Buffer.byteLength(part)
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
  const { mailboxIds, [ALL_MAILBOX_IDS]: allMailboxIds = mailboxIds, keywords, receivedAt } = email
  if (!isJmapSet(allMailboxIds) || !isJmapSet(keywords))
    throw new Failure(502, 'EXPORT_UNAVAILABLE', 'A message has incomplete folder or flag metadata.')
  return {
    entry,
    size,
    sha256: NO_CHECKSUM,
    mailboxIds: Object.keys(allMailboxIds),
    // Some servers return keywords with the capital letters of other programs, although they ignore case.
    keywords: [...new Set(Object.keys(keywords).map((keyword) => keyword.toLowerCase()))],
    receivedAt: correctDate(receivedAt),
  }
}

function isJmapSet(value: unknown): value is JsonObject {
  return isObject(value) && Object.values(value).every((each) => each === true)
}

/** Stalwart turns dates before 1970 into dates far after the year 9999. */
function correctDate(receivedAt: unknown): string {
  const date = String(receivedAt)
  return /^\+?\d{5,}-/.test(date) ? '1970-01-01T00:00:00Z' : date
}

/** Returns the folders together with all their parents. */
function withParents(folders: Map<string, JsonObject>, folderIds: Set<string>): JsonObject[] {
  // The loop also visits ids that are added meanwhile.
  for (const id of folderIds) {
    const { parentId } = folders.get(id)!
    if (parentId !== null) folderIds.add(String(parentId))
  }
  return [...folderIds].map((id) => folders.get(id)!)
}

function validate(index: object): MailBackup {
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

/** Returns the JSON text of the index in small parts, since that of a large account needs a lot of memory. */
export function* serializeIndex({ messages, ...head }: MailBackup, checksums?: string[]): Generator<string> {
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

function mailChanged(): Failure {
  return exportChanged('Mail changed while preparing the export. Prepare it again for a complete copy.')
}

function folderGone(): Failure {
  return new Failure(403, 'EXPORT_UNAVAILABLE', 'This folder is no longer readable. Choose another folder.')
}

function exportChanged(message: string): Failure {
  return new Failure(409, 'EXPORT_CHANGED', message)
}
