import { type ComponentProps, type KeyboardEvent, type SyntheticEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { validAddress } from '../../shared/mail/mail-address.ts'
import { isComposing } from '../lib/composing.ts'
import { GroupRecipientsReview } from '../workspace/recipients/GroupRecipientsReview.tsx'
import { type RecipientSuggestion, withRecipients } from '../workspace/recipients/suggestions.ts'
import { useAddressInput } from './use-address-input.ts'
import { useComposer } from './use-composer.ts'
import { type ContactsAccount, useRecipientSuggestions } from './use-recipient-suggestions.ts'
import './recipient-field.css'

interface RecipientFieldProps {
  label: string
  /** What a screen reader calls it. */
  name: string
  value: string
  readOnly: boolean
  /** Where suggestions come from; none without it. */
  account?: ContactsAccount
  /** What stands in the other address fields. */
  others: string
  onChange(value: string): void
}

/** A group whose members are looked at before they are added, and the message as it was then. */
interface Review {
  group: { id: string; name: string }
  prefix: string
  account: ContactsAccount
  opened: string
}

/** Addresses separated by commas. The server judges them when the draft is saved and sent. */
export function RecipientField({ label, name, value, readOnly, account, others, onChange }: RecipientFieldProps) {
  const id = useId()
  const input = useRef<HTMLInputElement>(null)
  const [caret, setCaret] = useState(value.length)
  const [focused, setFocused] = useState(false)
  const [marked, setMarked] = useState('')
  const [dismissed, setDismissed] = useState('')
  const [review, setReview] = useState<Review>()
  const composer = useComposer()
  const addressing = useAddressInput()
  const active = focused && !readOnly
  const found = useRecipientSuggestions({ account, text: value, caret, others, active })
  const { typed, suggestions, status } = found
  const open = typed !== undefined && dismissed !== value
  const shown = open ? suggestions : []
  const isWhole = validAddress(typed?.query)
  const chosen = shown.findIndex(({ key }) => key === marked)
  // What is no address means somebody: the first of them, until another one is marked.
  const highlighted = chosen < 0 && shown.length > 0 && !isWhole ? 0 : chosen
  useEffect(() => {
    // What was typed to find the group is still there, and no recipient to save yet.
    if (review) composer.set({ addressing: true })
    // While a dialog goes, React tells nobody of the focus that it gives back.
    else setFocused(document.activeElement === input.current)
  }, [composer, review])

  const change = (text: string) => {
    setMarked('')
    setDismissed('')
    onChange(text)
  }
  const add = (prefix: string, addresses: string) => {
    const text = withRecipients(prefix, addresses)
    flushSync(() => {
      setReview(undefined)
      setCaret(text.length)
      change(text)
    })
    input.current?.focus()
    input.current?.setSelectionRange(text.length, text.length)
  }
  const choose = (suggestion: RecipientSuggestion) => {
    if (!typed || !account) return
    if (suggestion.kind === 'email') add(typed.prefix, suggestion.email)
    else setReview({ group: suggestion, prefix: typed.prefix, account, opened: messageNow(value, others, account) })
  }
  const keyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return
    // Whoever types fast means a contact that is still being looked for, not to send the message to half a name.
    if (event.key === 'Enter' && open && !isWhole && shown.length === 0 && found.isSearching) event.preventDefault()
    if (shown.length === 0) return
    const chosen = shown[highlighted]
    if (event.key === 'Escape') setDismissed(value)
    else if (event.key === 'ArrowDown') setMarked(shown[(highlighted + 1) % shown.length]!.key)
    else if (event.key === 'ArrowUp') setMarked(shown.at(highlighted < 0 ? -1 : highlighted - 1)!.key)
    else if (event.key === 'Enter' && chosen) choose(chosen)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div className="composer-field recipient-field">
      <label htmlFor={id}>{label}</label>
      <input
        {...addressing}
        {...(account && comboboxOf(id, shown.length > 0, highlighted))}
        ref={input}
        id={id}
        aria-label={name}
        value={value}
        readOnly={readOnly}
        onChange={(event) => {
          setCaret(event.target.selectionStart ?? event.target.value.length)
          change(event.target.value)
        }}
        onSelect={(event) => setCaret(event.currentTarget.selectionStart ?? value.length)}
        onFocus={(event) => {
          addressing.onFocus?.(event)
          setFocused(true)
        }}
        onBlur={(event) => {
          addressing.onBlur?.(event)
          setFocused(false)
          setMarked('')
        }}
        onKeyDown={keyDown}
      />
      {open && account && (
        // Pressing a suggestion leaves the focus in the field.
        // biome-ignore lint/a11y/noStaticElementInteractions: the options inside are what is pressed
        <div className="recipient-suggestions" onPointerDown={keepFocus} onMouseDown={keepFocus}>
          {shown.length > 0 && (
            <div id={`${id}-list`} role="listbox" aria-label={`${name} suggestions`}>
              {shown.map((suggestion, index) => (
                // biome-ignore lint/a11y/useKeyWithClickEvents: the field has the keys
                // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus and names the option
                <div
                  key={suggestion.key}
                  id={`${id}-${index}`}
                  role="option"
                  aria-selected={index === highlighted}
                  onClick={() => choose(suggestion)}
                >
                  <strong>{suggestion.name}</strong>
                  <span>{suggestion.kind === 'email' ? suggestion.email : 'Contact group · Review members'}</span>
                </div>
              ))}
            </div>
          )}
          <p role="status">{status}</p>
        </div>
      )}
      {review && (
        <GroupRecipientsReview
          contacts={review.account.contacts}
          accountId={review.account.id}
          id={review.group.id}
          groupName={review.group.name}
          destination={label}
          existing={`${review.prefix}, ${others}`}
          changed={readOnly || review.opened !== messageNow(value, others, account)}
          onClose={() => setReview(undefined)}
          onCompose={(addresses) => add(review.prefix, addresses)}
        />
      )}
    </div>
  )
}

function comboboxOf(id: string, expanded: boolean, highlighted: number): ComponentProps<'input'> {
  return {
    role: 'combobox',
    'aria-autocomplete': 'list',
    'aria-expanded': expanded,
    'aria-controls': expanded ? `${id}-list` : undefined,
    'aria-activedescendant': highlighted < 0 ? undefined : `${id}-${highlighted}`,
  }
}

function keepFocus(event: SyntheticEvent): void {
  event.preventDefault()
}

function messageNow(value: string, others: string, account?: ContactsAccount): string {
  return JSON.stringify([value, others, account?.id])
}
