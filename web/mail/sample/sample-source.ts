import { isNonEmptyString } from '../../../shared/lib/json.ts'
import type { KeywordAction, MessageActionResult } from '../../../shared/mail/organising.ts'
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
/** Where messages lie that a reply was begun to. */
const DRAFTS = 'Drafts'
const ROLE_FOLDERS = ['Inbox', 'Sent', 'Archive', TRASH, 'Snoozed']
const LABELS = ['Homelab', 'Family', 'Receipts']
const DAYS_AGO: Record<SampleMessage['day'], number> = { Today: 0, Yesterday: 1, 'Earlier this week': 3 }

/** A mailbox to try the screens with. It answers as a live one does and keeps its changes until the page goes. */
export function createSampleSource(): SampleSource {
  let folders = sampleMailboxes()
  let rows = sampleRows(folders)

  const find = (id: string): MailMessage => {
    const row = rows.find((one) => one.id === id)
    if (!row) throw new Error('This message is no longer available.')
    return row
  }
  const change = (id: string, patch: Partial<MailMessage>): MessageActionResult => {
    rows = rows.map((row) => (row.id === id ? { ...row, ...patch } : row))
    const { keywords, mailboxIds } = find(id)
    return { id, keywords, mailboxIds }
  }
  const setKeywords = async (actions: KeywordAction[]) =>
    actions.map(({ id, keyword, value }) => {
      const { [keyword]: _, ...others } = find(id).keywords
      return change(id, keywordFields(value ? { ...others, [keyword]: true } : others))
    })

  return {
    mode: 'demo',
    accountName: 'Personal',
    username: SAMPLE_USER.email,
    reset() {
      writeSampleTexts({ compose: emptySampleCompose, replies: {} })
      folders = sampleMailboxes()
      rows = sampleRows(folders)
    },
    inMailbox,
    async mailboxes() {
      const virtual = [STARRED, DRAFTS].map((name): MailFolder => ({ ...folder(name, null), virtual: true }))
      return [...folders, ...virtual].map((box) => {
        const inside = rows.filter((row) => inMailbox(row, box.id))
        return { ...box, totalEmails: inside.length, unreadEmails: inside.filter(({ unread }) => unread).length }
      })
    },
    async page(query) {
      const items = filterSampleRows(rows, query)
      return { items, queryState: '', total: items.length, nextPosition: null }
    },
    message: async (id) => find(id),
    flag: setKeywords,
    tag: setKeywords,
    async membership(actions) {
      return actions.map((action) => {
        const mailboxIds = Object.fromEntries(membershipAfter(find(action.id), action).map((id) => [id, true]))
        if (Object.keys(mailboxIds).length === 0)
          throw new Error('A message must remain in at least one folder or label.')
        return change(action.id, folderFields(mailboxIds, folders))
      })
    },
    async manageMailbox(action) {
      const managed = managedFolders(folders, rows, action)
      folders = managed.folders
      // Their folders go by the new names.
      rows = rows.map((row) => ({ ...row, ...folderFields(row.mailboxIds, folders) }))
      return { id: managed.id }
    },
  }
}

function sampleMailboxes(): MailFolder[] {
  return [...ROLE_FOLDERS.map((name) => folder(name, name.toLowerCase())), ...LABELS.map((name) => folder(name, null))]
}

/** A search looks through every folder. */
function filterSampleRows(rows: MailMessage[], query: MailQuery): MailMessage[] {
  const words = query.query.trim().toLocaleLowerCase()
  const searching = isSearch(query.query, query.search)
  const kept = rows.filter((row) => {
    if (!searching && !inMailbox(row, query.mailboxId)) return false
    const { filter } = query
    const wanted = { unread: filter === 'unread', attachments: filter === 'attachments', starred: filter === 'starred' }
    if (!matchesSearchCriteria(row, query.search) || !matchesSearchCriteria(row, wanted)) return false
    const written = [row.from, row.email, row.subject, row.preview, ...row.labels, ...row.body].join(' ')
    return written.toLocaleLowerCase().includes(words)
  })
  return query.reverse ? kept.reverse() : kept
}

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
  const managed = action.kind === 'create' ? undefined : folders.find(({ id }) => id === action.id)
  if (action.kind !== 'create') {
    if (!managed || managed.name !== action.expectedName || managed.parentId !== action.expectedParentId)
      throw new Error('This folder changed. Reopen its settings.')
  }
  if (action.kind === 'delete') {
    const used = rows.some(({ mailboxIds }) => mailboxIds[action.id])
    if (!managed?.myRights.mayDelete || used || folders.some(({ parentId }) => parentId === action.id))
      throw new Error('Only empty folders without nested folders can be deleted.')
    return { id: action.id, folders: folders.filter(({ id }) => id !== action.id) }
  }

  const name = action.name.trim().normalize('NFC')
  const { parentId } = action
  if (!isNonEmptyString(name, 255) || /\p{Cc}/u.test(name)) throw new Error('Use a folder name of 1 to 255 characters.')
  if (managed && (!managed.myRights.mayRename || mailboxDescendants(folders, managed.id).has(parentId ?? '')))
    throw new Error('Choose a different parent folder.')
  const siblings = folders.filter((box) => box.parentId === parentId && box !== managed)
  const taken = siblings.find((box) => box.name.toLocaleLowerCase() === name.toLocaleLowerCase())
  if (taken) throw new Error('A folder with this name already exists here.')
  if (managed)
    return { id: managed.id, folders: folders.map((box) => (box === managed ? { ...box, name, parentId } : box)) }
  const created = { ...folder(name, null), id: randomId(), parentId }
  return { id: created.id, folders: [...folders, created] }
}

function folder(name: string, role: string | null): MailFolder {
  const changeable = role === null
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
      mayRename: changeable,
      mayDelete: changeable,
      maySubmit: true,
    },
  }
}

function sampleRows(folders: MailFolder[]): MailMessage[] {
  return structuredClone(SAMPLE_MESSAGES).map((message) => sampleRow(message, folders))
}

function sampleRow(message: SampleMessage, folders: MailFolder[]): MailMessage {
  const { unread, star, label, folder: place, ...shown } = message
  const keywords = { ...(!unread && { $seen: true }), ...(star && { $flagged: true }) }
  return {
    ...shown,
    ...keywordFields(keywords),
    ...folderFields({ [place]: true, ...(label && { [label]: true }) }, folders),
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

/** The message's day, counted back from today, at its clock time. */
function receivedAt({ day, time }: SampleMessage): Date {
  const date = new Date()
  date.setDate(date.getDate() - DAYS_AGO[day])
  const [, hours, minutes, half] = /(\d+):(\d+) ?([AP]M)/i.exec(time) ?? []
  if (half) date.setHours((Number(hours) % 12) + (/pm/i.test(half) ? 12 : 0), Number(minutes), 0, 0)
  return date
}
