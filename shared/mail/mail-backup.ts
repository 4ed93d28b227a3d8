/*
 * Defines the index of a mail backup and checks one before it is used. `parseMailBackup` limits
 * the size and decodes the JSON, then `validateMailBackup` checks the header, the folders and
 * finally the messages, which refer to the folders. The result is built from known members only,
 * so additional ones in the input are dropped. The first violation throws an error, so there is
 * never a partial result. The helpers for times, keywords and distinct lists are exported too.
 */
import { isNonEmptyLine, isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../lib/json.ts'

/** The index of a backup archive. The other files are the original messages. */
export const BACKUP_INDEX_NAME = 'tavro-manifest.json'
/**
 * 32 MiB, counted in UTF-8 bytes and not in characters.
 */
export const BACKUP_INDEX_BYTES = 33_554_432
export const BACKUP_MESSAGE_LIMIT = 100_000
export const BACKUP_MAILBOX_LIMIT = 10_000
export const MAX_KEYWORDS = 1000
/** A placeholder until the message has been read. */
export const NO_CHECKSUM = '0'.repeat(64)

const FORMAT = 'tavro-mail-backup'

/** A folder in a backup. The id is only valid within the same backup. */
export interface BackupMailbox {
  id: string
  name: string
  parentId: string | null
  role: string | null
  sortOrder: number
}

export interface BackupMessage {
  /** The name of the file in the archive. */
  entry: string
  size: number
  sha256: string
  mailboxIds: string[]
  keywords: string[]
  receivedAt: string
}

export interface BackupScope {
  kind: 'account' | 'folder' | 'selection'
  /** Only for the kind "folder". */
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

/** Whether a value is a time in UTC without fractions of seconds, for example "2026-02-28T09:30:00Z". */
export function isUtcTime(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/.test(value) &&
    toUtcTime(Date.parse(value)) === value
  )
}

/** Formats a time for `isUtcTime`. Returns undefined if that isn't possible, for example after the year 9999. */
export function toUtcTime(milliseconds: number): string | undefined {
  const date = new Date(milliseconds)
  // `toISOString` throws for an invalid date, so that case becomes an empty text, which fails the
  // test below.
  const text = Number.isNaN(date.getTime()) ? '' : date.toISOString()
  // Cuts off the milliseconds and the Z: "2026-02-28T09:30:00.000Z" loses ".000Z" and gets its "Z"
  // back. Years outside 0 to 9999 start with a sign and are refused.
  return /^\d/.test(text) ? `${text.slice(0, -5)}Z` : undefined
}

/** Whether a value is a lower-case keyword that every mail server accepts. */
export function backupKeyword(value: unknown): value is string {
  // Unlike `validTagKeyword`, this accepts system keywords such as "$seen", so a backup can keep
  // the read state.
  return isNonEmptyString(value, 255) && /^[!-~]+$/.test(value) && !/[(){\]%*"\\A-Z]/.test(value)
}

/** Whether a value is a list without duplicates, whose length and items are valid. */
export function isDistinctList<T>(
  value: unknown,
  check: (item: unknown) => item is T,
  minLength: number,
  maxLength: number,
): value is T[] {
  // The length is checked first, so the items of an oversized list are never visited. `every` also
  // passes the index to `check`, which must therefore ignore further arguments. The set compares
  // objects by identity, so this only suits lists of strings or other primitive values.
  return (
    Array.isArray(value) &&
    isWholeNumber(value.length, minLength, maxLength) &&
    value.every(check) &&
    new Set(value).size === value.length
  )
}

export function parseMailBackup(json: unknown): MailBackup {
  // UTF-8 never needs fewer bytes than a string has UTF-16 units, so the cheap length test can
  // refuse huge texts before they are encoded.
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

/** Checks an index and copies the known members. The messages of its errors are shown to users. */
export function validateMailBackup(index: unknown): MailBackup {
  if (!isObject(index) || index.format !== FORMAT || index.version !== 1) throw invalid('unsupported format or version')
  const { createdAt, scope, mailboxes, messages } = index
  if (!isUtcTime(createdAt)) throw invalid('invalid creation date')
  if (!isScope(scope)) throw invalid('invalid export scope')
  if (!isList(mailboxes, BACKUP_MAILBOX_LIMIT) || !isList(messages, BACKUP_MESSAGE_LIMIT))
    throw invalid('too many folders or messages')
  const { kind, mailboxId } = scope
  // Must come before the messages are parsed, since their folder ids are looked up in this map.
  const folders = parseFolders(mailboxes)
  if (mailboxId !== undefined && !folders.has(mailboxId)) throw invalid('exported folder is missing')
  return {
    format: FORMAT,
    version: 1,
    createdAt,
    scope: mailboxId === undefined ? { kind } : { kind, mailboxId },
    mailboxes: [...folders.values()],
    messages: parseMessages(messages, folders, mailboxId),
  }
}

/**
 * Works in two passes, because a folder may be listed before its parent.
 */
function parseFolders(mailboxes: unknown[]): Map<string, BackupMailbox> {
  const folders = new Map<string, BackupMailbox>()
  for (const folder of mailboxes) {
    if (!isFolder(folder) || folders.has(folder.id)) throw invalid('invalid or duplicate folder')
    const { id, name, parentId, role, sortOrder } = folder
    folders.set(id, { id, name, parentId, role, sortOrder })
  }
  // Folders known to lead to the top level. With a in b, and c in b, the walk from a checks a and
  // b, and the walk from c stops at b.
  const checked = new Set<string>()
  for (const { id } of folders.values()) {
    const path = new Set<string>()
    for (let current: string | null = id; current !== null && !checked.has(current); ) {
      const folder = folders.get(current)
      if (!folder) throw invalid('a parent folder is missing')
      // Reached if a is in b and b is in a: the walk returns to a, which is already in the path.
      if (path.has(current)) throw invalid('folders contain a cycle')
      path.add(current)
      current = folder.parentId
    }
    for (const folderId of path) checked.add(folderId)
  }
  return folders
}

function parseMessages(messages: unknown[], folders: Map<string, BackupMailbox>, exportedId?: string): BackupMessage[] {
  const names = new Set<string>()
  // The cast only satisfies the compiler. A value that isn't a string is never a key of the map,
  // so the result is false.
  const isFolderId = (id: unknown): id is string => folders.has(id as string)
  return messages.map((message) => {
    // Names are compared in lower case, so "A.eml" and "a.eml" count as duplicates.
    if (!isMessage(message) || names.has(message.entry.toLowerCase())) throw invalid('invalid or duplicate message')
    const { entry, size, sha256, mailboxIds, keywords, receivedAt } = message
    names.add(entry.toLowerCase())
    if (!isDistinctList(mailboxIds, isFolderId, 1, BACKUP_MAILBOX_LIMIT))
      throw invalid('message refers to missing or duplicate folders')
    if (exportedId !== undefined && !mailboxIds.includes(exportedId))
      throw invalid('message is outside the exported folder')
    if (!isDistinctList(keywords, backupKeyword, 0, MAX_KEYWORDS)) throw invalid('invalid message flags')
    return { entry, size, sha256, mailboxIds, keywords, receivedAt }
  })
}

function isList(value: unknown, maxLength: number): value is unknown[] {
  return Array.isArray(value) && value.length <= maxLength
}

/**
 * A folder export must name its folder, and the other kinds must not.
 */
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

/**
 * Leaves out `mailboxIds` and `keywords`, which `parseMessages` checks itself to report separate
 * errors.
 */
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

/**
 * Returns the error instead of throwing it, so that `throw` at the call lets TypeScript narrow the
 * types afterwards.
 */
function invalid(detail: string): Error {
  return new Error(`Invalid Tavro backup: ${detail}.`)
}
