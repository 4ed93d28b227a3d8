import { isNonEmptyLine, isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import {
  BACKUP_MAILBOX_LIMIT,
  backupKeyword,
  isDistinctList,
  isUtcTime,
  MAX_KEYWORDS,
} from '../../../shared/mail/mail-backup.ts'
import type { ImportOrganization } from '../../../shared/mail/mail-transfer.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'

/** The main mail server takes earlier dates and moves them thirty thousand years ahead. */
const EARLIEST = '1970-01-01T00:00:00Z'

/** What the import of one file is to do. The journal keeps it with its members in this order. */
export interface ImportPlan {
  /** The SHA-256 of the file. */
  fingerprint: string
  size: number
  name: string
  /** The destination, or the first of them. */
  mailboxId: string
  seen: boolean
  /** Null lets the mail server choose. */
  receivedAt: string | null
  /** For a message from a backup. */
  organization?: ImportOrganization
}

/** A plan in the one form that it has, however it was put. */
export function importPlan(given: unknown): ImportPlan {
  if (!isPlan(given)) throw invalidImport()
  const { fingerprint, size, name, mailboxId, seen, receivedAt, organization } = given
  const date = receivedAt !== null && receivedAt < EARLIEST ? EARLIEST : receivedAt
  const plan = { fingerprint, size, name, mailboxId, seen, receivedAt: date }
  if (!organization) return plan
  const mailboxIds = [...organization.mailboxIds].sort()
  return {
    ...plan,
    mailboxId: mailboxIds[0]!,
    organization: { mailboxIds, keywords: [...organization.keywords].sort() },
  }
}

/** Where the message goes, and with which marks. */
export function destination({ mailboxId, seen, organization }: ImportPlan): ImportOrganization {
  return organization ?? { mailboxIds: [mailboxId], keywords: seen ? ['$seen'] : [] }
}

export function invalidImport(): Failure {
  return new Failure(400, 'INVALID_IMPORT', 'Review the message files and destination before importing.')
}

function isPlan(given: unknown): given is ImportPlan {
  if (!isObject(given)) return false
  const { fingerprint, size, name, mailboxId, seen, receivedAt, organization } = given
  return (
    isRevision(fingerprint) &&
    isWholeNumber(size, 1) &&
    isFileName(name) &&
    isId(mailboxId) &&
    typeof seen === 'boolean' &&
    (receivedAt === null || isUtcTime(receivedAt)) &&
    (organization === undefined ||
      (isOrganization(organization) &&
        organization.mailboxIds.includes(mailboxId) &&
        organization.keywords.includes('$seen') === seen &&
        receivedAt !== null))
  )
}

function isFileName(value: unknown): value is string {
  return isNonEmptyLine(value) && value.trim() !== '' && Buffer.byteLength(value) <= 512
}

function isOrganization(value: unknown): value is ImportOrganization {
  return (
    isObject(value) &&
    isDistinctList(value.mailboxIds, isId, 1, BACKUP_MAILBOX_LIMIT) &&
    isDistinctList(value.keywords, backupKeyword, 0, MAX_KEYWORDS)
  )
}
