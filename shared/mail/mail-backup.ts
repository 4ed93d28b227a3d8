import { type JsonObject, isNonEmptyLine, isObject, isNonEmptyString, isWholeNumber } from '../lib/json.ts'

/** The entry of a backup archive that tells of all others; the archive holds each message as it came over the wire. */
export const BACKUP_INDEX_NAME = 'tavro-manifest.json'
export const BACKUP_INDEX_BYTES = 33_554_432
export const BACKUP_MESSAGE_LIMIT = 100_000
export const BACKUP_MAILBOX_LIMIT = 10_000
export const MOST_KEYWORDS = 1000
/** The place of a checksum before the message has been read. */
export const NO_CHECKSUM = '0'.repeat(64)

const FORMAT = 'tavro-mail-backup'

/** A folder of a backup. Its id means something only inside the same backup. */
export interface BackupMailbox {
  id: string
  name: string
  parentId: string | null
  role: string | null
  sortOrder: number
}

export interface BackupMessage {
  /** The name in the archive. */
  entry: string
  size: number
  sha256: string
  mailboxIds: string[]
  keywords: string[]
  receivedAt: string
}

export interface BackupScope {
  kind: 'account' | 'folder' | 'selection'
  /** The exported folder, and only then. */
  mailboxId?: string
}

export interface MailBackup {
  format: typeof FORMAT
  version: 1
  createdAt: string
  scope: BackupScope
  mailboxes: BackupMailbox[]
  messages: BackupMessage[]
}

/** Whether a value is a moment to the second, as "2026-02-28T09:30:00Z". */
export function isUtcTime(value: unknown): value is string {
  return (
    typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/.test(value) && utcTime(Date.parse(value)) === value
  )
}

/** Writes a moment so; nothing for one that cannot be written, as those after the year 9999. */
export function utcTime(milliseconds: number): string | undefined {
  const date = new Date(milliseconds)
  const text = Number.isNaN(date.getTime()) ? '' : date.toISOString()
  return /^\d/.test(text) ? `${text.slice(0, -5)}Z` : undefined
}

/** Whether a value is a keyword in small letters that every mail server takes. */
export function backupKeyword(value: unknown): value is string {
  return isNonEmptyString(value, 255) && /^[!-~]+$/.test(value) && !/[(){\]%*"\\A-Z]/.test(value)
}

/** Whether a value is a list of so many different things that all pass. */
export function distinct<T>(
  value: unknown,
  check: (each: unknown) => each is T,
  least: number,
  most: number,
): value is T[] {
  return (
    Array.isArray(value) &&
    isWholeNumber(value.length, least, most) &&
    value.every(check) &&
    new Set(value).size === value.length
  )
}

export function parseMailBackup(json: unknown): MailBackup {
  if (
    typeof json !== 'string' ||
    json.length > BACKUP_INDEX_BYTES ||
    new TextEncoder().encode(json).length > BACKUP_INDEX_BYTES
  )
    throw invalid('index is too large')
  let value: unknown
  try {
    value = JSON.parse(json)
  } catch {
    throw invalid('index is not valid JSON')
  }
  return validateMailBackup(value)
}

/** A fresh copy that holds nothing but what an index may hold; its errors are fit to be shown. */
export function validateMailBackup(given: unknown): MailBackup {
  if (!isObject(given) || given.format !== FORMAT || given.version !== 1) throw invalid('unsupported format or version')
  const { createdAt, scope, mailboxes, messages } = given
  if (!isUtcTime(createdAt)) throw invalid('invalid creation date')
  if (!isScope(scope)) throw invalid('invalid export scope')
  if (!isList(mailboxes, BACKUP_MAILBOX_LIMIT) || !isList(messages, BACKUP_MESSAGE_LIMIT))
    throw invalid('too many folders or messages')
  const { kind, mailboxId } = scope
  const folders = cleanFolders(mailboxes)
  if (mailboxId !== undefined && !folders.has(mailboxId)) throw invalid('exported folder is missing')
  return {
    format: FORMAT,
    version: 1,
    createdAt,
    scope: mailboxId === undefined ? { kind } : { kind, mailboxId },
    mailboxes: [...folders.values()],
    messages: cleanMessages(messages, folders, mailboxId),
  }
}

function cleanFolders(given: unknown[]): Map<string, BackupMailbox> {
  const folders = new Map<string, BackupMailbox>()
  for (const folder of given) {
    if (!isFolder(folder) || folders.has(folder.id)) throw invalid('invalid or duplicate folder')
    const { id, name, parentId, role, sortOrder } = folder
    folders.set(id, { id, name, parentId, role, sortOrder })
  }
  const sound = new Set<string>()
  for (const { id } of folders.values()) {
    const walked = new Set<string>()
    for (let at: string | null = id; at !== null && !sound.has(at); ) {
      const folder = folders.get(at)
      if (!folder) throw invalid('a parent folder is missing')
      if (walked.has(at)) throw invalid('folders contain a cycle')
      walked.add(at)
      at = folder.parentId
    }
    for (const each of walked) sound.add(each)
  }
  return folders
}

function cleanMessages(given: unknown[], folders: Map<string, BackupMailbox>, exported?: string): BackupMessage[] {
  const names = new Set<string>()
  const isFolderId = (id: unknown): id is string => folders.has(id as string)
  return given.map((message) => {
    if (!isMessage(message) || names.has(message.entry.toLowerCase())) throw invalid('invalid or duplicate message')
    const { entry, size, sha256, mailboxIds, keywords, receivedAt } = message
    names.add(entry.toLowerCase())
    if (!distinct(mailboxIds, isFolderId, 1, BACKUP_MAILBOX_LIMIT))
      throw invalid('message refers to missing or duplicate folders')
    if (exported !== undefined && !mailboxIds.includes(exported))
      throw invalid('message is outside the exported folder')
    if (!distinct(keywords, backupKeyword, 0, MOST_KEYWORDS)) throw invalid('invalid message flags')
    return { entry, size, sha256, mailboxIds, keywords, receivedAt }
  })
}

function isList(value: unknown, most: number): value is unknown[] {
  return Array.isArray(value) && value.length <= most
}

function isScope(value: unknown): value is BackupScope {
  if (!isObject(value)) return false
  const { kind, mailboxId } = value
  return kind === 'folder'
    ? isNonEmptyLine(mailboxId, 1024)
    : (kind === 'account' || kind === 'selection') && mailboxId === undefined
}

function isFolder(value: unknown): value is BackupMailbox {
  return (
    isObject(value) &&
    isNonEmptyLine(value.id, 1024) &&
    isNonEmptyLine(value.name, 4096) &&
    (value.parentId === null || isNonEmptyLine(value.parentId, 1024)) &&
    (value.role === null || isNonEmptyLine(value.role, 255)) &&
    isWholeNumber(value.sortOrder)
  )
}

function isMessage(
  value: unknown,
): value is JsonObject & Pick<BackupMessage, 'entry' | 'size' | 'sha256' | 'receivedAt'> {
  return (
    isObject(value) &&
    isNonEmptyLine(value.entry, 1024) &&
    !/[\\/:]/.test(value.entry) &&
    /\.eml$/i.test(value.entry) &&
    isWholeNumber(value.size, 1) &&
    typeof value.sha256 === 'string' &&
    /^[0-9a-f]{64}$/.test(value.sha256) &&
    isUtcTime(value.receivedAt)
  )
}

function invalid(detail: string): Error {
  return new Error(`Invalid Tavro backup: ${detail}.`)
}
