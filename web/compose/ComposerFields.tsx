import { useEffect, useMemo, useRef, useState } from 'react'
import { initialAccount } from '../api/initial-account.ts'
import { addressInput } from '../ui/address-input.ts'
import { NamedOptions } from '../ui/NamedOptions.tsx'
import { isLocked } from './composer.ts'
import type { ComposerDraft } from './composer-draft.ts'
import { RecipientField } from './RecipientField.tsx'
import { SenderFields } from './SenderFields.tsx'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'
import type { ContactsAccount } from './use-recipient-suggestions.ts'

const RECIPIENTS = [
  { field: 'to', label: 'To', name: 'Recipient' },
  { field: 'cc', label: 'Cc', name: 'Cc' },
  { field: 'bcc', label: 'Bcc', name: 'Bcc' },
] as const

/** The sender, recipients and subject. */
export function ComposerFields() {
  const composer = useComposer()
  const draft = useComposerState((state) => state.record!.draft)
  const locked = useComposerState(isLocked)
  const account = useContactsAccount()
  const fields = useRef<HTMLDivElement>(null)
  const edit = (patch: Partial<ComposerDraft>) => composer.edit(patch)
  // Reply-To is rarely needed, so the field is hidden until the user asks for it.
  const [replyTo, setReplyTo] = useState<'shown' | 'opened' | null>(draft.replyTo ? 'shown' : null)
  const hasReplyTo = replyTo !== null || draft.replyTo !== ''

  // Focus the first empty field when the dialog opens. A reply starts in the body, also after sending it was undone.
  useEffect(() => {
    // If a message couldn't be sent after the countdown, the user may be typing something else.
    if (composer.state.error) return
    const { to, subject } = composer.state.record!.draft
    const isReply = composer.intent.reply !== undefined
    if (!to && !isReply) fields.current?.querySelector<HTMLInputElement>('[aria-label="Recipient"]')?.focus()
    else if (!subject && !isReply) composer.focus('subject')
    else composer.caret ??= 0
  }, [composer])

  return (
    <div ref={fields} className={isLong(draft) ? 'composer-fields long' : 'composer-fields'}>
      <SenderFields />
      {/* Shown beside the subject, but the Tab key goes from the recipients to the subject. */}
      {!hasReplyTo && (
        <button type="button" className="link composer-reply-to" disabled={locked} onClick={() => setReplyTo('opened')}>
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
          isOpened={replyTo === 'opened'}
          onChange={(value) => {
            setReplyTo('shown')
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

/** The account whose contacts are suggested: the chosen one, or the one that belongs to the mailbox. */
function useContactsAccount(): ContactsAccount | undefined {
  const contactAccountId = useComposerState((state) => state.contactAccountId)
  const contacts = useWriting(({ source }) => source?.contacts)
  return useMemo(() => {
    if (!contacts) return undefined
    const account = initialAccount(contacts, contactAccountId)
    return account && { contacts, id: account.id, name: account.name }
  }, [contacts, contactAccountId])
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
        <NamedOptions items={accounts} />
      </select>
    </label>
  )
}

/** Whether Cc and Bcc need a line each. */
function isLong({ cc, bcc }: ComposerDraft): boolean {
  return Math.max(cc.length, bcc.length) > 40
}

interface ReplyToFieldProps {
  value: string
  locked: boolean
  /** The user has just opened the field, so it takes the focus. */
  isOpened: boolean
  onChange(value: string): void
}

function ReplyToField({ value, locked, isOpened, onChange }: ReplyToFieldProps) {
  const input = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (isOpened) input.current?.focus()
  }, [isOpened])
  return (
    <label className="composer-field">
      <span>Reply-To</span>
      <input
        {...addressInput}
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
