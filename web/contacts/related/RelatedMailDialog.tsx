/*
 * Lists the messages exchanged with a contact, page by page, in the shared related dialog. The
 * paged list supplies the position and the query state for each request, while the state of the
 * contact's addresses travels through a ref from one page to the next. Choosing a message hands
 * its ID to the workspace command that opens it.
 */
import { useRef } from 'react'
import type { ContactSummary, RelatedMailPage } from '../../../shared/contacts/contacts.ts'
import { formatDateTime } from '../../lib/local-date-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useContactAccount } from '../use-contacts.ts'
import { RelatedDialog } from './RelatedDialog.tsx'

interface RelatedMailDialogProps {
  contact: ContactSummary
  onClose(): void
}

type Item = RelatedMailPage['items'][number]
/**
 * The list works with a query state that is a string, so a missing one is stored as empty text.
 */
type Page = RelatedMailPage & { queryState: string }

const ERROR_MESSAGES = { first: 'Related mail could not load.', more: 'Related mail could not load.' }
const TEXTS = {
  loading: 'Loading related mail...',
  none: 'No related mail found in this mailbox.',
  noneYet: 'No exact matches in this batch. Continue checking older mail.',
  more: 'Load older mail',
}

/** Lists the messages from and to a contact. */
export function RelatedMailDialog({ contact, onClose }: RelatedMailDialogProps) {
  const { source, accountId } = useContactAccount()
  const openMessage = useStore(useWorkspace().commands, (commands) => commands.openMessage)
  // Keeps the contact state, which the list does not pass back to the page function.
  const lastPage = useRef<RelatedMailPage>(null)
  const { relatedMail } = source
  const list = usePagedList<Item, Page>(
    {
      name: JSON.stringify([accountId, contact.id]),
      async page({ position, queryState }, signal) {
        // Thrown inside the page function, so a source without related mail shows the list's error
        // message.
        if (!relatedMail) throw new Error(ERROR_MESSAGES.first)
        // Later pages are only valid for the same email addresses.
        const contactState = position ? lastPage.current?.contactState : undefined
        // Turns the empty text back into undefined, so that the source never receives the
        // placeholder as a state.
        const query = { position, queryState: queryState || undefined, contactState }
        // If the request fails, the previous page stays here and a retry sends its contact state
        // again.
        lastPage.current = await relatedMail.page(accountId, contact.id, query, signal)
        return { ...lastPage.current, queryState: lastPage.current.queryState ?? '' }
      },
    },
    ERROR_MESSAGES,
  )
  return (
    <RelatedDialog
      title="Related mail"
      contact={contact}
      introduction={<p>Mailbox: {relatedMail?.mailboxName}</p>}
      list={list}
      texts={TEXTS}
      onOpen={({ id }) => openMessage?.(id)}
      onClose={onClose}
    >
      {(message) => (
        <>
          <strong>{message.subject || 'No subject'}</strong>
          <small>{describe(message)}</small>
        </>
      )}
    </RelatedDialog>
  )
}

/**
 * Two senders named Ada and Ben, no date and an attachment give "Ada, Ben · Unknown date ·
 * Attachment".
 */
function describe({ from, receivedAt, hasAttachment }: Item): string {
  // A sender without a name appears with the email address. An empty list joins to empty text and
  // so becomes "Unknown sender".
  const senders = from.map(({ name, email }) => name || email).join(', ') || 'Unknown sender'
  const date = receivedAt ? formatDateTime(receivedAt) : ''
  // Without an attachment the last entry is not text, and the filter drops it together with its
  // separator.
  return [senders, date || 'Unknown date', hasAttachment && 'Attachment'].filter(Boolean).join(' · ')
}
