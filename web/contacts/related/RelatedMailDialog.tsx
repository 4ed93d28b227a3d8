import { useRef } from 'react'
import type { ContactSummary, RelatedMailPage } from '../../../shared/contacts.ts'
import { momentText } from '../../lib/local-date-time.ts'
import { useStore } from '../../lib/use-store.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useContactAccount } from '../use-contacts.ts'
import { RelatedList } from './RelatedList.tsx'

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
export function RelatedMailDialog({ contact: { id, name }, onClose }: RelatedMailDialogProps) {
  const { source, accountId } = useContactAccount()
  const openMessage = useStore(useWorkspace().handOvers, (offered) => offered.openMessage)
  const last = useRef<RelatedMailPage>(null)
  const { relatedMail } = source
  const list = usePagedList<Item, Page>(
    {
      name: JSON.stringify([accountId, id]),
      async page({ position }, signal) {
        if (!relatedMail) throw new Error(FAILURES.first)
        // A later page is bound to the addresses that the contact had.
        const { queryState, contactState } = (position ? last.current : undefined) ?? {}
        const place = { position, queryState: queryState ?? undefined, contactState }
        last.current = await relatedMail.page(accountId, id, place, signal)
        return { ...last.current, queryState: last.current.queryState ?? '' }
      },
    },
    FAILURES,
  )
  const open = (message: Item) => {
    onClose()
    openMessage?.(message.id)
  }
  return (
    <Dialog
      title="Related mail"
      closeLabel="Close related mail"
      onClose={onClose}
      footer={
        <button type="button" onClick={onClose}>
          Done
        </button>
      }
    >
      <p>
        <strong>{name}</strong> · Mailbox: {relatedMail?.mailboxName}
      </p>
      <RelatedList list={list} words={WORDS} onOpen={open}>
        {(message) => (
          <>
            <strong>{message.subject || 'No subject'}</strong>
            <small>{describe(message)}</small>
          </>
        )}
      </RelatedList>
    </Dialog>
  )
}

function describe({ from, receivedAt, hasAttachment }: Item): string {
  const senders = from.map(({ name, email }) => name || email).join(', ') || 'Unknown sender'
  const date = receivedAt ? momentText(receivedAt) : ''
  return [senders, date || 'Unknown date', hasAttachment && 'Attachment'].filter(Boolean).join(' · ')
}
