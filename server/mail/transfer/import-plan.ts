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

/** Stalwart turns earlier dates into ones thousands of years in the future. */
const MIN_DATE = '1970-01-01T00:00:00Z'

/**
 * How to import a file. The properties are always created in this order, since plans are stored and compared as JSON
 * text.
 */
export interface ImportPlan {
  /** The SHA-256 hash of the message. */
  fingerprint: string
  size: number
  name: string
  /** The destination folder, or the first of several. */
  mailboxId: string
  seen: boolean
  /** Null to let the mail server choose the date. */
  receivedAt: string | null
  /** Only for messages from a backup. */
  organization?: ImportOrganization
}

/** Validates and normalizes a plan. */
export function importPlan(input: unknown): ImportPlan {
  if (!isPlan(input)) throw invalidImport()
  const { fingerprint, size, name, mailboxId, seen, receivedAt, organization } = input
  const date = receivedAt !== null && receivedAt < MIN_DATE ? MIN_DATE : receivedAt
  const plan = { fingerprint, size, name, mailboxId, seen, receivedAt: date }
  if (!organization) return plan
  const mailboxIds = [...organization.mailboxIds].sort()
  return {
    ...plan,
    mailboxId: mailboxIds[0]!,
    organization: { mailboxIds, keywords: [...organization.keywords].sort() },
  }
}

/** Returns the folders and keywords for the message. */
export function destination({ mailboxId, seen, organization }: ImportPlan): ImportOrganization {
  return organization ?? { mailboxIds: [mailboxId], keywords: seen ? ['$seen'] : [] }
}

export function invalidImport(): Failure {
  return new Failure(400, 'INVALID_IMPORT', 'Review the message files and destination before importing.')
}

function isPlan(value: unknown): value is ImportPlan {
  if (!isObject(value)) return false
  const { fingerprint, size, name, mailboxId, seen, receivedAt, organization } = value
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
