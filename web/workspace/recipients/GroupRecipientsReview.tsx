/*
 * Resolves a mail group to single recipients and shows them in a dialog before they go into a
 * message. The members are loaded through the contacts source, and each render compares them with
 * the addresses that the message already has, so the list, the counts and the confirming button
 * share one result. That button hands the remaining addresses to the parent as one text, because
 * the dialog itself changes no message. Members that are missing from the list are explained by
 * notes, whose wording comes from the small text functions at the end.
 */
import { useEffect } from 'react'
import type { GroupRecipients } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { newGroupRecipients } from './suggestions.ts'
import './group-recipients.css'

interface GroupRecipientsReviewProps {
  contacts: ContactsSource
  accountId: string
  id: string
  /**
   * Without a name, the whole line is left out, including the name of the account.
   */
  groupName?: string
  /** "To", "Cc" or "Bcc". Undefined for a new message. */
  destination?: string
  /** The addresses that the message already has. */
  existing?: string
  /** The message has changed since this dialog was opened, so nothing can be added. */
  changed?: boolean
  /**
   * The confirming button calls only `onCompose`, so closing the dialog after that is up to the
   * parent.
   */
  onClose(): void
  /** Called with the addresses, separated by commas. */
  onCompose(addresses: string): void
}

/** Shows the members of a group, including nested groups, before the user writes to them. */
export function GroupRecipientsReview(props: GroupRecipientsReviewProps) {
  const { contacts, accountId, id, groupName, destination, existing = '', changed = false, onClose, onCompose } = props
  const { data: group, busy, error, run, retry } = useLatestRequest<GroupRecipients>('Group recipients could not load.')
  useEffect(() => {
    // The signal lets a request that is no longer needed be cancelled. `existing` isn't a
    // dependency of this effect, so a change of the message filters the loaded members again
    // without another request.
    run((signal) => contacts.groupRecipients(accountId, id, signal))
  }, [contacts, accountId, id, run])

  // Until the group has loaded, this is an empty list. With members ann, jo and JO at the same
  // domain and ann in `existing`, only jo remains, and the note about exclusions gets 3 - 1 = 2.
  const newRecipients = newGroupRecipients(group?.recipients ?? [], existing)
  // Only the bare addresses are passed on. The names are just displayed.
  const addresses = newRecipients.map(({ email }) => email).join(', ')
  return (
    <Dialog
      title="Review group recipients"
      closeLabel="Close group recipients"
      onClose={onClose}
      footer={
        group && (
          <>
            <button type="button" onClick={onClose}>
              Cancel
            </button>
            <button
              type="button"
              className="primary"
              disabled={changed || newRecipients.length === 0}
              onClick={() => onCompose(addresses)}
            >
              {destination
                ? `Add ${newRecipients.length} to ${destination}`
                : `Compose to ${recipients(newRecipients.length)}`}
            </button>
          </>
        )
      }
    >
      {groupName && (
        <p>
          <strong>{groupName}</strong> · {contacts.accounts.find((account) => account.id === accountId)?.name}
        </p>
      )}
      <p>
        One preferred email per person, with duplicates removed. Nested groups are expanded.{' '}
        {visibilityNote(destination)}
      </p>
      {changed && (
        <Alert>
          Recipients changed while this review was open. Close this review and select the group again. Your draft is
          kept.
        </Alert>
      )}
      {busy && <StatusLine busy>Resolving group recipients...</StatusLine>}
      {error && <Alert onRetry={retry}>{error}</Alert>}
      {group && !busy && !error && (
        <>
          <p>
            {recipients(newRecipients.length)}
            {destination && ` to add to ${destination}`}
          </p>
          <OmittedNotes group={group} excluded={group.recipients.length - newRecipients.length} />
          <ul className="group-recipients">
            {newRecipients.map(({ name, email }) => (
              <li key={email}>
                <strong>{name}</strong> <span>{email}</span>
              </li>
            ))}
          </ul>
        </>
      )}
    </Dialog>
  )
}

/** Explains why some members of the group are missing. */
function OmittedNotes({ group, excluded }: { group: GroupRecipients; excluded: number }) {
  const { unresolved, withoutEmail, unavailableAccounts, circular } = group
  // Each entry is either a sentence or `false`, so several reasons can apply at once and share one
  // alert.
  const reasons = [
    unresolved > 0 && `${count(unresolved, 'contact')} could not be resolved and will be omitted.`,
    withoutEmail > 0 &&
      `${count(withoutEmail, 'contact')} ${hasOrHave(withoutEmail)} no usable email and will be omitted.`,
    unavailableAccounts.length > 0 && 'Some contact accounts could not be read.',
  ]
  // Without any reason this is an empty text, which hides the alert. A circular reference isn't
  // part of it and gets its own plain paragraph.
  const warning = reasons.filter(Boolean).join(' ')
  return (
    <>
      {excluded > 0 && (
        <p>
          {excluded} already-addressed or duplicate {excluded === 1 ? 'recipient was' : 'recipients were'} excluded.
          Existing To, Cc and Bcc entries stay in their current fields.
        </p>
      )}
      {warning && <Alert>{warning}</Alert>}
      {circular && <p>A circular group reference was skipped.</p>}
    </>
  )
}

function visibilityNote(destination?: string): string {
  // A new message has no destination yet, and its recipients start in To, so the note mentions
  // moving them.
  if (!destination) {
    return "Recipients will appear in To and can see each other's addresses. You can move them to Bcc in the composer."
  }
  // Only Bcc hides addresses. To and Cc share the other wording.
  const visible = destination === 'Bcc' ? 'hidden from' : 'visible to'
  return `These addresses will be added to ${destination} and ${visible} other recipients.`
}

/**
 * Adds a plain "s" for every number except 1, so 0 gives "0 contacts". Nouns with an irregular
 * plural don't fit.
 */
const count = (number: number, noun: string) => `${number} ${noun}${number === 1 ? '' : 's'}`
const recipients = (number: number) => count(number, 'recipient')
/**
 * Has to get the same number as the `count` before it, as in "1 contact has" and "2 contacts
 * have".
 */
const hasOrHave = (number: number) => (number === 1 ? 'has' : 'have')
