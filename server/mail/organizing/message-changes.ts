import { isNonEmptyString, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { type Check, isBoolean, listOf, record, variants } from '../../../shared/lib/record.ts'
import type { Mailbox, MailboxRights } from '../../../shared/mail/mail.ts'
import { SEND_PENDING, validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import type { KeywordAction, MembershipAction } from '../../../shared/mail/organizing.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isAttemptOver } from '../sending/send-status.ts'

const MAX_FOLDERS = 1000
const FLAGS = ['$seen', '$flagged']
/** Other programs show a message as junk or not depending on these keywords. Each replaces the ones in its list. */
const JUNK_KEYWORDS = { $junk: ['$notjunk', 'notjunk', 'nonjunk'], $notjunk: ['$junk', 'junk'] }

/** The folders and keywords of a message. */
export interface MessageMetadata {
  id: string
  mailboxIds: Record<string, boolean>
  keywords: Record<string, boolean>
}

/** The folders and keywords of a message, with data that only the server needs. */
export interface CurrentMessage extends MessageMetadata {
  /** When the message arrived or, if it is a draft, was saved. */
  receivedAt: number
  /**
   * The keywords exactly as the mail server returned them. Some servers only remove a keyword that has the same capital
   * letters.
   */
  originalKeywords: string[]
}

export type Folders = ReadonlyMap<string, Pick<Mailbox, 'role' | 'myRights'>>

/** A requested change to a message. */
export interface MessageChange {
  id: string
  /** The folders that the request mentions. */
  folderIds: string[]
  /** Throws if the message has changed since the user saw it, or if its folders don't allow the change. */
  plan: (message: CurrentMessage, folders: Folders) => Plan
}

/** The message after the change. `patch` is undefined if it is already like that. */
export interface Plan {
  message: MessageMetadata
  patch?: JsonObject
  /** The message is moved to the trash, but may still be scheduled for sending. */
  mayBeScheduled?: boolean
}

const isIdList = listOf(isId, MAX_FOLDERS)
const messageFields = { id: isId, expectedMailboxIds: isIdList }
const isMembershipAction = variants<MembershipAction>({
  move: { ...messageFields, sourceId: isId, targetId: isId },
  add: { ...messageFields, targetId: isId },
  remove: { ...messageFields, targetId: isId },
  restore: { ...messageFields, targetIds: isIdList },
})
const isFlagAction = keywordAction((keyword) => FLAGS.includes(keyword))
const isTagAction = keywordAction(validTagKeyword)

function keywordAction(isAllowed: (keyword: string) => boolean): Check<KeywordAction> {
  const isKeyword = (value: unknown): value is string => isNonEmptyString(value) && isAllowed(value)
  return record<KeywordAction>({ id: isId, keyword: isKeyword, value: isBoolean, expectedValue: isBoolean })
}

export function membershipChange(action: unknown): MessageChange {
  if (!isMembershipAction(action)) throw invalid('Choose a message and an available folder or label.')
  const targets = action.kind === 'restore' ? action.targetIds : [action.targetId]
  return {
    id: action.id,
    folderIds: [...action.expectedMailboxIds, ...targets],
    plan: (message, folders) => planMembership(action, message, folders),
  }
}

/** Parses a request to mark a message as read or unread, or to star or unstar it. */
export function flagChange(action: unknown): MessageChange {
  if (!isFlagAction(action)) throw invalid('Choose read/unread or star/unstar.')
  return keywordChange(action)
}

export function tagChange(action: unknown): MessageChange {
  if (!isTagAction(action)) throw invalid('Choose a valid message tag.')
  return keywordChange(action)
}

function keywordChange(action: KeywordAction): MessageChange {
  return {
    id: action.id,
    folderIds: [],
    plan: (message, folders) => planKeyword(action, message, folders),
  }
}

function planMembership(action: MembershipAction, message: CurrentMessage, folders: Folders): Plan {
  const currentIds = new Set(trueKeys(message.mailboxIds))
  const newIds = folderIdsAfter(action, currentIds)
  if (newIds.size === 0)
    throw new Failure(400, 'LAST_MEMBERSHIP', 'A message must remain in at least one folder or label.')
  // Checked before comparing with what the user saw, so that a repeated request succeeds.
  if (newIds.symmetricDifference(currentIds).size === 0) return { message: metadataOf(message) }
  const move = describeMove(currentIds, newIds, folders)
  const { added, removed, isDiscarded, isRestoredDraft } = move
  if (message.keywords.$draft) checkDraftMove(message, move)
  if (!isAsExpected(action, currentIds))
    throw messageChanged('Folders or labels changed in another session. Refresh before trying again.')

  // Drafts of some programs lack the keyword $draft.
  const mayChangeDrafts = isDiscarded || isRestoredDraft
  const allows = (id: string, right: keyof MailboxRights) =>
    hasRight(folders, id, right) && (mayChangeDrafts || folders.get(id)?.role !== 'drafts')
  if (!added.every((id) => allows(id, 'mayAddItems')) || !removed.every((id) => allows(id, 'mayRemoveItems')))
    throw new Failure(403, 'MAILBOX_PERMISSION', 'This folder does not permit that change.')
  const organized = allowsKeyword(message, folders, 'maySetKeywords')
    ? changeKeywords(message, keywordsAfterMove(message, move))
    : { message: metadataOf(message) }
  return {
    message: { ...organized.message, mailboxIds: Object.fromEntries([...newIds].map((id) => [id, true])) },
    patch: {
      ...organized.patch,
      ...Object.fromEntries(added.map((id) => [`mailboxIds/${escapePointer(id)}`, true])),
      ...Object.fromEntries(removed.map((id) => [`mailboxIds/${escapePointer(id)}`, null])),
    },
    mayBeScheduled:
      isDiscarded &&
      (Boolean(message.keywords[SEND_PENDING]) || [...currentIds].some((id) => folders.get(id)?.role === 'sent')),
  }
}

/** A change of a message's folders, and what it means. */
interface Move {
  added: string[]
  removed: string[]
  isDiscarded: boolean
  /** The message is moved from the trash to Drafts, or to a folder without a role, such as a colleague's Drafts. */
  isRestoredDraft: boolean
  /** Undefined if the message is neither moved to Junk nor out of it. */
  junkKeyword?: '$junk' | '$notjunk'
}

function describeMove(currentIds: Set<string>, newIds: Set<string>, folders: Folders): Move {
  const added = [...newIds.difference(currentIds)]
  const removed = [...currentIds.difference(newIds)]
  const hasRole = (role: string) => (id: string) => folders.get(id)?.role === role
  // Other programs copy messages before they remove them, so a message may already be in its new folder.
  const isMovedTo = (role: string) => [...newIds].some(hasRole(role)) && added.every(hasRole(role))
  const isDiscarded = isMovedTo('trash')
  const isRescued = removed.some(hasRole('junk')) && !isDiscarded
  return {
    added,
    removed,
    isDiscarded,
    isRestoredDraft:
      removed.length > 0 &&
      removed.every(hasRole('trash')) &&
      added.every((id) => !folders.get(id)?.role || hasRole('drafts')(id)),
    junkKeyword: isMovedTo('junk') ? '$junk' : isRescued ? '$notjunk' : undefined,
  }
}

/** Drafts can only be moved to the trash and back, and not at all while they are being sent. */
function checkDraftMove(message: CurrentMessage, { isDiscarded, isRestoredDraft }: Move): void {
  if (!isDiscarded && !isRestoredDraft)
    throw new Failure(403, 'DRAFT_ACTION', 'Keep drafts in Drafts while they are being edited.')
  if (isDiscarded && message.keywords[SEND_PENDING] && !isAttemptOver(message.receivedAt, Date.now()))
    throw new Failure(
      409,
      'SEND_UNCERTAIN',
      'This draft has a send attempt in progress. Check its status before moving it to Trash.',
    )
}

interface KeywordChange {
  remove: string[]
  add: string[]
}

/** Returns the keywords that a message must lose or get because of a move. */
function keywordsAfterMove({ keywords }: CurrentMessage, { junkKeyword }: Move): KeywordChange {
  const outdated = junkKeyword ? JUNK_KEYWORDS[junkKeyword] : []
  return {
    // Programs that delete a message by copying it to the trash mark it with $deleted. They would later permanently
    // delete it in its new folder.
    remove: [...outdated, '$deleted'],
    add: junkKeyword && outdated.some((keyword) => keywords[keyword]) ? [junkKeyword] : [],
  }
}

function planKeyword(action: KeywordAction, message: CurrentMessage, folders: Folders): Plan {
  const { keyword, value, expectedValue } = action
  const isSet = message.keywords[keyword] === true
  if (isSet === value) return { message: metadataOf(message) }
  if (isSet !== expectedValue)
    throw messageChanged('The message changed in another session. Refresh before trying again.')

  if (!allowsKeyword(message, folders, keyword === '$seen' ? 'maySetSeen' : 'maySetKeywords'))
    throw new Failure(403, 'MAILBOX_PERMISSION', 'Every folder containing this message must permit that change.')
  return changeKeywords(message, value ? { add: [keyword], remove: [] } : { add: [], remove: [keyword] })
}

function changeKeywords(message: CurrentMessage, { add, remove }: KeywordChange): Plan {
  const remaining = trueKeys(message.keywords).filter((keyword) => !remove.includes(keyword))
  const removed = message.originalKeywords.filter((keyword) => remove.includes(keyword.toLowerCase()))
  return {
    message: {
      ...metadataOf(message),
      keywords: Object.fromEntries([...remaining, ...add].map((keyword) => [keyword, true])),
    },
    patch: Object.fromEntries([
      ...removed.map((keyword) => [`keywords/${escapePointer(keyword)}`, null]),
      ...add.map((keyword) => [`keywords/${escapePointer(keyword)}`, true]),
    ]),
  }
}

function metadataOf({ id, mailboxIds, keywords }: CurrentMessage): MessageMetadata {
  return { id, mailboxIds, keywords }
}

/** Whether a keyword may be changed, which all folders of the message must allow. */
function allowsKeyword(
  { mailboxIds }: CurrentMessage,
  folders: Folders,
  right: 'maySetSeen' | 'maySetKeywords',
): boolean {
  const folderIds = trueKeys(mailboxIds)
  return folderIds.length > 0 && folderIds.every((id) => hasRight(folders, id, right))
}

function folderIdsAfter(action: MembershipAction, currentIds: Set<string>): Set<string> {
  if (action.kind === 'restore') return new Set(action.targetIds)
  const folderIds = new Set(currentIds)
  if (action.kind === 'remove') folderIds.delete(action.targetId)
  if (action.kind === 'move') folderIds.delete(action.sourceId)
  if (action.kind !== 'remove') folderIds.add(action.targetId)
  return folderIds
}

function isAsExpected(action: MembershipAction, currentIds: Set<string>): boolean {
  const { expectedMailboxIds: expectedIds } = action
  const hasSameFolders = expectedIds.length === currentIds.size && currentIds.isSubsetOf(new Set(expectedIds))
  return hasSameFolders && (action.kind !== 'move' || currentIds.has(action.sourceId))
}

function hasRight(folders: Folders, id: string, right: keyof MailboxRights): boolean {
  const rights = folders.get(id)?.myRights
  return rights?.mayReadItems === true && rights[right] === true
}

function invalid(message: string): Failure {
  return new Failure(400, 'INVALID_ACTION', message)
}

export function messageChanged(message: string): Failure {
  return new Failure(409, 'MESSAGE_CHANGED', message)
}
