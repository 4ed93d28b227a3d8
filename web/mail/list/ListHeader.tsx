/*
 * Draws the top of the message list: title, unread count, filter buttons and tools. If selection
 * is enabled, the tools move into a strip beside the checkbox for the loaded rows; otherwise they
 * sit next to the filters. The values come from the mail store through selectors and clicks call
 * its methods, so the components keep no state of their own. The ref of the checkbox belongs to
 * the caller, which can thus focus it.
 */
import { type RefObject, useEffect } from 'react'
import type { MessageFilter } from '../../../shared/mail/mail.ts'
import type { MailController } from '../store/mail-controller.ts'
import { threadHasUnread } from '../threads.ts'
import { useMail } from '../use-mail.ts'
import { ListTools } from './ListTools.tsx'
import '../../ui/list-header.css'

const FILTERS: [MessageFilter, string][] = [
  ['all', 'All mail'],
  ['unread', 'Unread'],
  ['attachments', 'Attachments'],
]

export function ListHeader({ selectAll }: { selectAll: RefObject<HTMLInputElement | null> }) {
  const live = useMail((mail) => mail.live)
  const title = useMail((mail) => (mail.searching ? 'Search' : mail.folderName))
  const unread = useMail(unreadText)
  const filter = useMail((mail) => mail.filter)
  const setFilter = useMail((mail) => mail.setFilter)
  const canSelect = useMail((mail) => mail.selectionEnabled)
  return (
    <>
      <header className="list-header">
        <p className="list-greeting">{live ? 'Your mailbox' : 'Good evening, Nora'}</p>
        <h1 dir="auto">{title}</h1>
        <span className="unread-count">{unread}</span>
        <div className="list-filters">
          <div className="filter-segments" role="group" aria-label="Show">
            {FILTERS.map(([value, label]) => (
              <button key={value} type="button" aria-pressed={value === filter} onClick={() => setFilter(value)}>
                {label}
              </button>
            ))}
          </div>
          {!canSelect && <ListTools />}
        </div>
      </header>
      {canSelect && (
        <div className="selection-strip">
          <SelectLoaded input={selectAll} />
          <ListTools />
        </div>
      )}
    </>
  )
}

function SelectLoaded({ input }: { input: RefObject<HTMLInputElement | null> }) {
  const loaded = useMail((mail) => mail.rows.length)
  const checked = useMail((mail) => mail.checkedRows.length)
  const disabled = useMail((mail) => mail.actionBusy || mail.outdated || mail.rows.length === 0)
  const selectLoaded = useMail((mail) => mail.selectLoaded)
  useEffect(() => {
    // The indeterminate state is a DOM property without an HTML attribute, so it has to be set
    // after rendering. With 2 of 5 rows checked it is true. With 0 or 5 it is false, and the
    // "checked" prop decides. That prop also requires a row, since 0 of 0 would otherwise look
    // checked.
    if (input.current) input.current.indeterminate = checked > 0 && checked < loaded
  }, [input, checked, loaded])
  return (
    <label>
      <input
        ref={input}
        type="checkbox"
        aria-label="Select loaded messages"
        checked={loaded > 0 && checked === loaded}
        disabled={disabled}
        onChange={selectLoaded}
      />
      Select loaded
    </label>
  )
}

/**
 * The number of unread messages. For a folder, the server counts them. For searches, filters and an incomplete combined
 * inbox, the loaded rows are counted.
 */
function unreadText(mail: MailController): string {
  const { live, sourceErrors, searching, filter, mailboxes, folder, rows, hasMore } = mail
  const isFolder = live && sourceErrors.length === 0 && !searching && filter === 'all'
  // If the folder isn't among the mailboxes, this is undefined and the loaded rows are counted
  // instead. A count of 0 is a valid answer, hence the comparison with undefined below.
  const folderCount = isFolder ? mailboxes.find(({ id }) => id === folder)?.unreadEmails : undefined
  if (folderCount !== undefined) return `${folderCount.toLocaleString()} unread`
  // With 3 unread rows, the text is "3 unread loaded" while more rows can be fetched or an account
  // has failed, and "3 unread" once the list is complete.
  const isPartial = live && (hasMore || sourceErrors.length > 0)
  return `${rows.filter(threadHasUnread).length.toLocaleString()} unread${isPartial ? ' loaded' : ''}`
}
