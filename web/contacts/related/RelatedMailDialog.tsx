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
type Page = RelatedMailPage & { queryState: string }

const FAILURES = { first: 'Related mail could not load.', more: 'Related mail could not load.' }
const WORDS = {
  loading: 'Loading related mail...',
  none: 'No related mail found in this mailbox.',
  noneYet: 'No exact matches in this batch. Continue checking older mail.',
  more: 'Load older mail',
}

/** The mail from and to a contact. */
export function RelatedMailDialog({ contact, onClose }: RelatedMailDialogProps) {
  const { source, accountId } = useContactAccount()
  const openMessage = useStore(useWorkspace().commands, (offered) => offered.openMessage)
  const last = useRef<RelatedMailPage>(null)
  const { relatedMail } = source
  const list = usePagedList<Item, Page>(
    {
      name: JSON.stringify([accountId, contact.id]),
      async page({ position, queryState }, signal) {
        if (!relatedMail) throw new Error(FAILURES.first)
        // A later page is bound to the addresses that the contact had.
        const contactState = position ? last.current?.contactState : undefined
        const place = { position, queryState: queryState || undefined, contactState }
        last.current = await relatedMail.page(accountId, contact.id, place, signal)
        return { ...last.current, queryState: last.current.queryState ?? '' }
      },
    },
    FAILURES,
  )
  return (
    <RelatedDialog
      title="Related mail"
      about={contact}
      scope={<p>Mailbox: {relatedMail?.mailboxName}</p>}
      list={list}
      words={WORDS}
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

function describe({ from, receivedAt, hasAttachment }: Item): string {
  const senders = from.map(({ name, email }) => name || email).join(', ') || 'Unknown sender'
  const date = receivedAt ? formatDateTime(receivedAt) : ''
  return [senders, date || 'Unknown date', hasAttachment && 'Attachment'].filter(Boolean).join(' · ')
}
