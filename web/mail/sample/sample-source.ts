/*
 * Provides a mailbox that lives in two variables, the folders and the rows, which the returned
 * functions share. Changes to messages go through one helper that replaces a row and derives its
 * fields anew, and folder changes are worked out by a separate function that returns a new list or
 * throws. Starred and Drafts are not stored as folders but follow from the star and from the
 * replies in the sample texts. Those texts are shared with the reply editor, so Drafts can change
 * without a call to this source.
 */
import { isNonEmptyString } from '../../../shared/lib/json.ts'
import type { KeywordAction, MessageActionResult } from '../../../shared/mail/organizing.ts'
import { isSearch } from '../../api/is-search.ts'
import { membershipAfter } from '../../api/membership.ts'
import type { MailMessage } from '../../api/message.ts'
import { folderFields, keywordFields } from '../../api/message-fields.ts'
import type { FolderAction, MailFolder, MailQuery, SampleSource } from '../../api/source.ts'
import { randomId } from '../../lib/random-id.ts'
import { emptySampleCompose, readSampleTexts, writeSampleTexts } from '../../workspace/sample-texts.ts'
import { mailboxDescendants } from '../mailboxes.ts'
import { matchesSearchCriteria } from '../store/matches-search.ts'
import { SAMPLE_MESSAGES, SAMPLE_USER, type SampleMessage } from './sample-messages.ts'

const TRASH = 'Trash'
const STARRED = 'Starred'
/** Contains the messages that have an unfinished reply. */
const DRAFTS = 'Drafts'
/**
 * Each becomes a folder whose role is its name in lower case, such as "inbox", and having a role
 * bars it from being renamed or deleted.
 */
const ROLE_FOLDERS = ['Inbox', 'Sent', 'Archive', TRASH, 'Snoozed']
const LABELS = ['Homelab', 'Family', 'Receipts']
const DAYS_AGO: Record<SampleMessage['day'], number> = { Today: 0, Yesterday: 1, 'Earlier this week': 3 }

/** The sample mailbox. It behaves like a real one, and keeps its changes until the page is closed. */
export function createSampleSource(): SampleSource {
  // Both are replaced and never altered in place, so lists and rows handed out earlier keep their
  // content.
  let folders = sampleMailboxes()
  let rows = sampleRows(folders)

  const find = (id: string): MailMessage => {
    const row = rows.find((one) => one.id === id)
    if (!row) throw new Error('This message is no longer available.')
    return row
  }
  // The row is read back after the change, so the result holds the new keywords and folders. For
  // an unknown id this is also where it throws.
  const change = (id: string, patch: Partial<MailMessage>): MessageActionResult => {
    rows = rows.map((row) => (row.id === id ? { ...row, ...patch } : row))
    const { keywords, mailboxIds } = find(id)
    return { id, keywords, mailboxIds }
  }
  // The actions run in order, so two for the same message build on each other. A keyword that is
  // turned off is removed, not set to false: $seen and $flagged without $flagged leave { $seen:
  // true }.
  const setKeywords = async (actions: KeywordAction[]) =>
    actions.map(({ id, keyword, value }) => {
      const { [keyword]: _, ...others } = find(id).keywords
      return change(id, keywordFields(value ? { ...others, [keyword]: true } : others))
    })

  return {
    mode: 'demo',
    accountName: 'Personal',
    username: SAMPLE_USER.email,
    // The replies lie outside this closure. Unless they were cleared too, Drafts would still list
    // messages after a reset.
    reset() {
      writeSampleTexts({ compose: emptySampleCompose, replies: {} })
      folders = sampleMailboxes()
      rows = sampleRows(folders)
    },
    inMailbox,
    async mailboxes() {
      // These two are added only to the result. manageMailbox does not find them among the folders
      // and therefore refuses to rename or delete them.
      const virtual = [STARRED, DRAFTS].map((name): MailFolder => ({ ...createFolder(name, null), virtual: true }))
      return [...folders, ...virtual].map((folder) => {
        // Counted anew at each call. A message in Inbox with the label Family counts in both.
        const members = rows.filter((row) => inMailbox(row, folder.id))
        return { ...folder, totalEmails: members.length, unreadEmails: members.filter(({ unread }) => unread).length }
      })
    },
    async page(query) {
      // All matches come as one page, so there is never a next position.
      const items = filterSampleRows(rows, query)
      return { items, queryState: '', total: items.length, nextPosition: null }
    },
    message: async (id) => find(id),
    flag: setKeywords,
    tag: setKeywords,
    async membership(actions) {
      return actions.map((action) => {
        // Turns the remaining ids into the stored form: Inbox and Family become { Inbox: true,
        // Family: true }. The check for an empty result comes before the change, so the message
        // keeps its folders if the action is refused.
        const mailboxIds = Object.fromEntries(membershipAfter(find(action.id), action).map((id) => [id, true]))
        if (Object.keys(mailboxIds).length === 0)
          throw new Error('A message must remain in at least one folder or label.')
        return change(action.id, folderFields(mailboxIds, folders))
      })
    },
    async manageMailbox(action) {
      // Throws before anything is assigned, so a refused action leaves folders and rows as they
      // were. The new folders must be in place before the rows are derived from them.
      const managed = managedFolders(folders, rows, action)
      folders = managed.folders
      // Messages contain the names of their folders.
      rows = rows.map((row) => ({ ...row, ...folderFields(row.mailboxIds, folders) }))
      return { id: managed.id }
    },
  }
}

function sampleMailboxes(): MailFolder[] {
  return [
    ...ROLE_FOLDERS.map((name) => createFolder(name, name.toLowerCase())),
    ...LABELS.map((name) => createFolder(name, null)),
  ]
}

/** Filters the messages for a query. A search includes all folders. */
function filterSampleRows(rows: MailMessage[], query: MailQuery): MailMessage[] {
  // Text is compared in lower case on both sides, and a query of blanks lets every row pass this
  // part.
  const searchText = query.query.trim().toLocaleLowerCase()
  const searching = isSearch(query.query, query.search)
  const matches = rows.filter((row) => {
    if (!searching && !inMailbox(row, query.mailboxId)) return false
    const { filter } = query
    const filterCriteria = {
      unread: filter === 'unread',
      attachments: filter === 'attachments',
      starred: filter === 'starred',
    }
    // A row must meet the criteria of the search and those of the filter, so the two narrow each
    // other.
    if (!matchesSearchCriteria(row, query.search) || !matchesSearchCriteria(row, filterCriteria)) return false
    const text = [row.from, row.email, row.subject, row.preview, ...row.labels, ...row.body].join(' ')
    return text.toLocaleLowerCase().includes(searchText)
  })
  // reverse works in place, which is fine here because filter has made a new array.
  return query.reverse ? matches.reverse() : matches
}

/**
 * Trash hides a message elsewhere: with Inbox and Trash set it belongs to Trash alone, even if it
 * has a star. Drafts is the exception and asks only for a reply.
 */
function inMailbox({ id, mailboxIds, star }: MailMessage, folderId: string): boolean {
  if (folderId === DRAFTS) return Boolean(readSampleTexts().replies[id])
  if (folderId === TRASH) return mailboxIds[TRASH] === true
  return !mailboxIds[TRASH] && (folderId === STARRED ? star : mailboxIds[folderId] === true)
}

function managedFolders(
  folders: MailFolder[],
  rows: MailMessage[],
  action: FolderAction,
): { id: string; folders: MailFolder[] } {
  // The caller sends the name and parent it has seen. If the folder is gone or either differs, the
  // action rests on an old view and is refused.
  const managed = action.kind === 'create' ? undefined : folders.find(({ id }) => id === action.id)
  if (action.kind !== 'create') {
    if (!managed || managed.name !== action.expectedName || managed.parentId !== action.expectedParentId)
      throw new Error('This folder changed. Reopen its settings.')
  }
  if (action.kind === 'delete') {
    // Looks at the stored ids rather than at inMailbox, so a label on a message in Trash still
    // counts as used.
    const used = rows.some(({ mailboxIds }) => mailboxIds[action.id])
    if (!managed?.myRights.mayDelete || used || folders.some(({ parentId }) => parentId === action.id))
      throw new Error('Only empty folders without nested folders can be deleted.')
    return { id: action.id, folders: folders.filter(({ id }) => id !== action.id) }
  }

  // Normalizing makes "é" typed as one character equal to "e" with a combining accent, so the
  // check for duplicates below sees one name.
  const name = action.name.trim().normalize('NFC')
  const { parentId } = action
  if (!isNonEmptyString(name, 255) || /\p{Cc}/u.test(name)) throw new Error('Use a folder name of 1 to 255 characters.')
  // Moving a folder below its own descendant would form a ring that no longer hangs from the top
  // level.
  if (managed && (!managed.myRights.mayRename || mailboxDescendants(folders, managed.id).has(parentId ?? '')))
    throw new Error('Choose a different parent folder.')
  // The folder itself is left out, so "Family" can become "family". The same name under another
  // parent is allowed.
  const siblings = folders.filter((folder) => folder.parentId === parentId && folder !== managed)
  const duplicate = siblings.find((folder) => folder.name.toLocaleLowerCase() === name.toLocaleLowerCase())
  if (duplicate) throw new Error('A folder with this name already exists here.')
  if (managed)
    return {
      id: managed.id,
      folders: folders.map((folder) => (folder === managed ? { ...folder, name, parentId } : folder)),
    }
  // A name would not do as the id here. After "Family" has been renamed to "Home", its id is still
  // "Family", and a new folder of that name would clash with it.
  const created = { ...createFolder(name, null), id: randomId(), parentId }
  return { id: created.id, folders: [...folders, created] }
}

function createFolder(name: string, role: string | null): MailFolder {
  const isEditable = role === null
  return {
    id: name,
    name,
    role,
    parentId: null,
    sortOrder: 0,
    totalEmails: 0,
    unreadEmails: 0,
    myRights: {
      mayReadItems: true,
      mayAddItems: true,
      mayRemoveItems: true,
      maySetSeen: true,
      maySetKeywords: true,
      mayCreateChild: true,
      mayRename: isEditable,
      mayDelete: isEditable,
      maySubmit: true,
    },
  }
}

function sampleRows(folders: MailFolder[]): MailMessage[] {
  // The copy keeps nested arrays apart from the constant, so a reset starts from untouched
  // messages.
  return structuredClone(SAMPLE_MESSAGES).map((message) => sampleRow(message, folders))
}

function sampleRow(message: SampleMessage, folders: MailFolder[]): MailMessage {
  // These four are taken out because they are stored as keywords and folder ids instead. A read
  // message with a star gets $seen and $flagged, an unread one without a star gets neither.
  const { unread, star, label, folder: folderId, ...rest } = message
  const keywords = { ...(!unread && { $seen: true }), ...(star && { $flagged: true }) }
  return {
    ...rest,
    ...keywordFields(keywords),
    ...folderFields({ [folderId]: true, ...(label && { [label]: true }) }, folders),
    threadId: message.id,
    receivedAt: receivedAt(message).toISOString(),
    addresses: { from: [message.email], to: [SAMPLE_USER.email], cc: [], bcc: [], replyTo: [] },
    recipients: [SAMPLE_USER.email],
    messageIds: [],
    references: [],
    inReplyTo: [],
    editableDraft: false,
    hasAttachment: message.files.length > 0,
    forwardAttachments: [],
    inlineImages: [],
    truncated: false,
    encodingProblem: false,
    incompleteBody: false,
  }
}

/** The date of a sample message, relative to today. */
function receivedAt({ day, time }: SampleMessage): Date {
  const date = new Date()
  // setDate carries over: on the first of a month, one day less is the last day of the month
  // before.
  date.setDate(date.getDate() - DAYS_AGO[day])
  const [, hours, minutes, half] = /(\d+):(\d+) ?([AP]M)/i.exec(time) ?? []
  // The remainder turns 12 into 0 before the afternoon is added: 12:05 AM gives 0:05, 12:05 PM
  // gives 12:05 and 3:07 PM gives 15:07. A time in another form leaves the present time of day.
  if (half) date.setHours((Number(hours) % 12) + (/pm/i.test(half) ? 12 : 0), Number(minutes), 0, 0)
  return date
}
