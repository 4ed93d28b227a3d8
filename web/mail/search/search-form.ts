import type { MessageFilter, SearchCriteria } from '../../../shared/mail/mail.ts'
import type { MailFolder } from '../../api/source.ts'
import { isoToSearchDate, searchDateToIso } from './search-dates.ts'

/** The form of the search dialog. Dates are written as "2026-05-10". */
interface SearchForm {
  words: string
  from: string
  to: string
  subject: string
  firstDay: string
  lastDay: string
  mailboxId: string
  keyword: string
  unread: boolean
  starred: boolean
  attachments: boolean
}

/** The form for the current search. It includes the filter of the list, which has no effect on search results. */
export function searchForm(query: string, criteria: SearchCriteria, filter: MessageFilter): SearchForm {
  const { from = '', to = '', subject = '', mailboxId = '', keyword = '', after, before } = criteria
  return {
    words: query,
    from,
    to,
    subject,
    firstDay: isoToSearchDate(after),
    lastDay: isoToSearchDate(before, true),
    mailboxId,
    keyword,
    unread: criteria.unread === true || filter === 'unread',
    starred: criteria.starred === true,
    attachments: criteria.attachments === true || filter === 'attachments',
  }
}

/** Converts the form to search criteria. Throws an error for the dialog if it is invalid. */
export function searchCriteria(form: SearchForm, folders: readonly MailFolder[]): SearchCriteria {
  const after = searchDateToIso(form.firstDay)
  const before = searchDateToIso(form.lastDay, true)
  if (after && before && after >= before) throw new Error('Choose an end date on or after the start date.')
  if (form.mailboxId && !folders.some(({ id }) => id === form.mailboxId))
    throw new Error('This folder is unavailable. Choose another folder.')
  const { keyword, mailboxId, unread, starred, attachments } = form
  const [from, to, subject] = [form.from.trim(), form.to.trim(), form.subject.trim()]
  const criteria = { keyword, from, to, subject, after, before, mailboxId, unread, starred, attachments }
  return Object.fromEntries(Object.entries(criteria).filter(([, value]) => value))
}
