import { type JsonObject, object, text, trueKeys, whole } from '../../../shared/json.ts'
import {
  BACKUP_INDEX_BYTES,
  BACKUP_MAILBOX_LIMIT,
  BACKUP_MESSAGE_LIMIT,
  type BackupMessage,
  type BackupScope,
  type MailBackup,
  NO_CHECKSUM,
  utcTime,
  validateMailBackup,
} from '../../../shared/mail-backup.ts'
import type { ExportScope } from '../../../shared/mail-transfer.ts'
import type { Manifest } from '../../http/export-tickets.ts'
import { foundObjects, inOrder, invalidAnswer } from '../../jmap/answers.ts'
import { Failure } from '../../jmap/failure.ts'
import { isId } from '../../jmap/ids.ts'
import { mostObjects } from '../../jmap/limits.ts'
import { MESSAGE_FILE_PROPERTIES } from '../reading/stored-files.ts'
import type { MessageFile, MessagePage, TransferMail } from './transfer-mail.ts'

const EXPORT_LIMIT = 500
const EMAIL_PROPERTIES = [...MESSAGE_FILE_PROPERTIES, 'mailboxIds', 'keywords', 'receivedAt']
const FOLDER_PROPERTIES = ['id', 'name', 'parentId', 'role', 'sortOrder', 'myRights']
const OLDEST_FIRST = [{ property: 'receivedAt', isAscending: true }]
const CHANGED = 'Mail changed while preparing the export. Prepare it again'

/** All that an archive will hold, but for the checksums of its messages. */
export interface ExportManifest extends Manifest {
  files: MessageFile[]
  backup: MailBackup
  /** The length of the index, which is the same with any checksums. */
  indexBytes: number
}

interface FolderCatalog {
  folders: Map<string, JsonObject>
  state: unknown
}

/** Lists chosen messages, at most 500. */
export async function selectionManifest(mail: TransferMail, ids: unknown): Promise<ExportManifest> {
  const isSelection =
    Array.isArray(ids) && whole(ids.length, 1, EXPORT_LIMIT) && ids.every(isId) && new Set(ids).size === ids.length
  if (!isSelection) throw new Failure(400, 'INVALID_EXPORT', 'Select between 1 and 500 different messages per mailbox.')
  const reading = mail.call('Email/get', { ids, properties: EMAIL_PROPERTIES })
  const [catalog, answer] = await Promise.all([folderCatalog(mail), reading])
  const list = new ExportList(mail, 3, 'Select fewer messages for this export.')
  const emails = inOrder(ids, foundObjects(answer, 'Invalid message data.'))
  if (emails.length < ids.length) mail.file(undefined)
  for (const email of emails) list.add(email)
  await confirm(mail, catalog, answer.state, `${CHANGED}.`)
  return list.manifest(catalog, { kind: 'selection' }, [])
}

/** Lists a folder or a whole account, as it is at one moment: a change on the way is told, never missed. */
export async function scopeManifest(mail: TransferMail, given: unknown, signal: AbortSignal): Promise<ExportManifest> {
  const scope = exportScope(given)
  const mailboxId = scope.kind === 'folder' ? scope.mailboxId : undefined
  const catalog = await folderCatalog(mail)
  if (mailboxId !== undefined && !isReadable(catalog.folders.get(mailboxId))) throw folderGone()

  const changed = `${CHANGED} for a complete copy.`
  const list = new ExportList(mail, 6, 'Choose a smaller folder for this export.')
  const filter = mailboxId === undefined ? undefined : { inMailbox: mailboxId }
  let first: MessagePage | undefined
  for (let total = 1; list.length < total; total = first.total) {
    signal.throwIfAborted()
    const query = { filter, sort: OLDEST_FIRST, position: list.length, limit: mostObjects(mail.connection) }
    const page = await mail.page(query, EMAIL_PROPERTIES, () =>
      invalidAnswer('The server did not return a complete export list.'),
    )
    first ??= page
    if (page.total > BACKUP_MESSAGE_LIMIT)
      throw new Failure(
        400,
        'EXPORT_TOO_LARGE',
        'This export exceeds 100,000 messages. Export individual folders instead.',
      )
    if (!page.state || page.state !== first.state || page.total !== first.total) throw exportChanged(changed)
    if (page.ids.length === 0 && list.length < page.total)
      throw invalidAnswer('The server stopped before the export list was complete.')
    if (page.emails.length !== page.ids.length) throw exportChanged(changed)
    for (const email of page.emails) {
      const isThere = mailboxId === undefined || trueKeys(email.mailboxIds).includes(mailboxId)
      if (!isThere || !list.add(email)) throw exportChanged(changed)
    }
  }
  await confirm(mail, catalog, first?.state, changed, mailboxId)
  const included = [...catalog.folders].filter(([id, folder]) => (mailboxId ? id === mailboxId : isReadable(folder)))
  return list.manifest(
    catalog,
    scope,
    included.map(([id]) => id),
  )
}

function exportScope(given: unknown): ExportScope {
  const { kind, mailboxId } = object(given) ? given : {}
  if (kind === 'account' && mailboxId === undefined) return { kind }
  if (kind === 'folder' && isId(mailboxId)) return { kind, mailboxId }
  throw new Failure(400, 'INVALID_EXPORT', 'Choose an account or a folder to export.')
}

/** Other programs may put a tab or a line break into the name of a folder, which no archive can hold. */
function archivedName(name: unknown): unknown {
  return typeof name === 'string' ? name.replace(/\p{Cc}/gu, ' ') : name
}

async function folderCatalog(mail: TransferMail): Promise<FolderCatalog> {
  const { list, state } = await mail.call('Mailbox/get', { ids: null, properties: FOLDER_PROPERTIES })
  const all = Array.isArray(list) ? list.filter(object) : []
  const folders = new Map(all.map((folder) => [String(folder.id), { ...folder, name: archivedName(folder.name) }]))
  const isWhole = Array.isArray(list) && list.length <= BACKUP_MAILBOX_LIMIT && folders.size === list.length
  if (!isWhole || !text(state)) throw new Failure(502, 'EXPORT_UNAVAILABLE', 'The folder list could not be confirmed.')
  return { folders, state }
}

/** Nothing has changed since the first page, neither the messages nor the folders. */
async function confirm(
  mail: TransferMail,
  catalog: FolderCatalog,
  state: unknown,
  changed: string,
  mailboxId?: string,
): Promise<void> {
  const folder = mail.call('Mailbox/get', { ids: mailboxId ? [mailboxId] : [], properties: ['id', 'myRights'] })
  const [now, { list, state: foldersNow }] = await Promise.all([mail.state(), folder])
  if (mailboxId && !(Array.isArray(list) && list.some(isReadable))) throw folderGone()
  if (!text(state) || now !== state) throw exportChanged(changed)
  if (foldersNow !== catalog.state) throw exportChanged('Folders changed while preparing the export. Prepare it again.')
}

/** The messages of an export in their order. */
class ExportList {
  readonly #mail: TransferMail
  readonly #digits: number
  readonly #tooLarge: string
  readonly #files = new Map<string, MessageFile>()
  readonly #messages: BackupMessage[] = []
  readonly #lists = new Map<string, string[]>()
  #bytes = 0

  constructor(mail: TransferMail, digits: number, tooLarge: string) {
    this.#mail = mail
    this.#digits = digits
    this.#tooLarge = tooLarge
  }

  get length(): number {
    return this.#files.size
  }

  /** False for a message that is in it already. */
  add(email: JsonObject): boolean {
    const file = this.#mail.file(email)
    if (this.#files.has(file.id)) return false
    const { id, blobId, size } = file
    const name = `${String(this.length + 1).padStart(this.#digits, '0')} - ${file.name}`
    this.#files.set(id, { id, blobId, size, name })
    const { mailboxIds, keywords, ...message } = backupMessage(email, name, size)
    // In a great mailbox thousands of messages lie in the same folders and have the same marks.
    this.#messages.push({ ...message, mailboxIds: this.#shared(mailboxIds), keywords: this.#shared(keywords) })
    this.#bytes += size
    if (!whole(this.#bytes)) throw new Failure(400, 'EXPORT_TOO_LARGE', this.#tooLarge)
    return true
  }

  #shared(list: string[]): string[] {
    const key = list.join('\n')
    const known = this.#lists.get(key) ?? list
    this.#lists.set(key, known)
    return known
  }

  #foldersWith(included: string[]): Set<string> {
    const ids = new Set(included)
    for (const { mailboxIds } of this.#messages) for (const id of mailboxIds) ids.add(id)
    return ids
  }

  manifest({ folders }: FolderCatalog, scope: BackupScope, included: string[]): ExportManifest {
    const backup = validated({
      format: 'tavro-mail-backup',
      version: 1,
      createdAt: utcTime(Date.now()),
      scope,
      mailboxes: withParents(folders, this.#foldersWith(included)),
      messages: this.#messages,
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
    const name = `Tavro-${kind}${this.length}-messages.zip`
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
  return object(value) && Object.values(value).every((each) => each === true)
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
    const folder = folders.get(id)
    if (!folder) throw exportChanged('A message folder is unavailable. Prepare the export again.')
    if (folder.parentId !== null) taken.add(String(folder.parentId))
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
  return object(folder) && object(folder.myRights) && folder.myRights.mayReadItems === true
}

function folderGone(): Failure {
  return new Failure(403, 'EXPORT_UNAVAILABLE', 'This folder is no longer readable. Choose another folder.')
}

function exportChanged(message: string): Failure {
  return new Failure(409, 'EXPORT_CHANGED', message)
}
