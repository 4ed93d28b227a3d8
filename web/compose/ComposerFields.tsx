import { useEffect, useMemo, useRef, useState } from 'react'
import { accountToShow } from '../api/account-to-show.ts'
import { NamedOptions } from '../ui/NamedOptions.tsx'
import { isLocked } from './composer.ts'
import type { ComposerDraft } from './composer-draft.ts'
import { RecipientField } from './RecipientField.tsx'
import { SenderFields } from './SenderFields.tsx'
import { useAddressInput } from './use-address-input.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'
import type { ContactsAccount } from './use-recipient-suggestions.ts'

const RECIPIENTS = [
  { field: 'to', label: 'To', name: 'Recipient' },
  { field: 'cc', label: 'Cc', name: 'Cc' },
  { field: 'bcc', label: 'Bcc', name: 'Bcc' },
] as const

/** Who the message is from and for, and what it is about. */
export function ComposerFields() {
  const composer = useComposer()
  const draft = useComposerState((state) => state.record!.draft)
  const locked = useComposerState(isLocked)
  const account = useContactsAccount()
  const fields = useRef<HTMLDivElement>(null)
  const edit = (patch: Partial<ComposerDraft>) => composer.edit(patch)
  // Rarely needed, so it shows only once it is wanted.
  const [replyTo, setReplyTo] = useState<'wanted' | 'asked' | null>(draft.replyTo ? 'wanted' : null)
  const hasReplyTo = replyTo !== null || draft.replyTo !== ''

  // Writing begins with what is missing. An answer has its own place for the caret. All once the dialog is open.
  useEffect(() => {
    const { to, subject } = composer.state.record!.draft
    if (composer.opened.answer) return
    if (!to) fields.current?.querySelector<HTMLInputElement>('[aria-label="Recipient"]')?.focus()
    else if (!subject) composer.focus('subject')
    else composer.caret ??= 0
  }, [composer])

  return (
    <div ref={fields} className={isLong(draft) ? 'composer-fields long' : 'composer-fields'}>
      <SenderFields />
      {/* It stands at the subject, but the Tab key goes from the recipients to that. */}
      {!hasReplyTo && (
        <button type="button" className="link composer-reply-to" disabled={locked} onClick={() => setReplyTo('asked')}>
          Set Reply-To
        </button>
      )}
      {RECIPIENTS.map(({ field, label, name }) => (
        <RecipientField
          key={field}
          label={label}
          name={name}
          value={draft[field]}
          readOnly={locked}
          account={account}
          others={RECIPIENTS.flatMap((other) => (other.field === field ? [] : draft[other.field])).join(', ')}
          onChange={(value) => edit({ [field]: value })}
        />
      ))}
      {account && <ContactsAccountField account={account} locked={locked} />}
      {hasReplyTo && (
        <ReplyToField
          value={draft.replyTo}
          locked={locked}
          isAsked={replyTo === 'asked'}
          onChange={(value) => {
            setReplyTo('wanted')
            edit({ replyTo: value })
          }}
        />
      )}
      <label className="composer-field composer-subject">
        <span>Subject</span>
        <input
          ref={(element) => {
            composer.fields.subject = element
          }}
          type="text"
          dir="auto"
          maxLength={998}
          value={draft.subject}
          readOnly={locked}
          onChange={(event) => edit({ subject: event.target.value })}
        />
      </label>
    </div>
  )
}

/** Whose contacts are suggested: the ones that were chosen, else those of the account that is written in. */
function useContactsAccount(): ContactsAccount | undefined {
  const chosen = useComposerState((state) => state.contactAccountId)
  const contacts = useWriting(({ source }) => source?.contacts)
  return useMemo(() => {
    if (!contacts) return undefined
    const account = accountToShow(contacts, chosen)
    return account && { contacts, id: account.id, name: account.name }
  }, [contacts, chosen])
}

function ContactsAccountField({ account, locked }: { account: ContactsAccount; locked: boolean }) {
  const composer = useComposer()
  const { accounts } = account.contacts
  if (accounts.length < 2) return null
  return (
    <label className="composer-field">
      <span>Contacts</span>
      <select
        aria-label="Recipient contact account"
        value={account.id}
        disabled={locked}
        onChange={(event) => composer.set({ contactAccountId: event.target.value })}
      >
        <NamedOptions of={accounts} />
      </select>
    </label>
  )
}

/** The copies do not fit beside each other. */
function isLong({ cc, bcc }: ComposerDraft): boolean {
  return Math.max(cc.length, bcc.length) > 40
}

interface ReplyToFieldProps {
  value: string
  locked: boolean
  /** The user has just opened it. */
  isAsked: boolean
  onChange(value: string): void
}

function ReplyToField({ value, locked, isAsked, onChange }: ReplyToFieldProps) {
  const input = useRef<HTMLInputElement>(null)
  const typing = useAddressInput()
  useEffect(() => {
    if (isAsked) input.current?.focus()
  }, [isAsked])
  return (
    <label className="composer-field">
      <span>Reply-To</span>
      <input
        {...typing}
        ref={input}
        aria-label="Message Reply-To"
        maxLength={10_000}
        placeholder="Use the sending address"
        value={value}
        readOnly={locked}
        onChange={(event) => onChange(event.target.value)}
      />
      <small>Replies to this message go here. Separate addresses with commas.</small>
    </label>
  )
}
