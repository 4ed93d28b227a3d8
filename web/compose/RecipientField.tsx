import { type ComponentProps, type KeyboardEvent, type SyntheticEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { isEmailAddress } from '../../shared/mail/mail-address.ts'
import { isComposing } from '../lib/is-composing.ts'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { addressInput, endsWithAddress, pasteAddresses } from '../ui/address-input.ts'
import { showInView } from '../ui/show-in-view.ts'
import { GroupRecipientsReview } from '../workspace/recipients/GroupRecipientsReview.tsx'
import { type RecipientSuggestion, withRecipients } from '../workspace/recipients/suggestions.ts'
import { type ContactsAccount, useRecipientSuggestions } from './use-recipient-suggestions.ts'
import './recipient-field.css'

interface RecipientFieldProps {
  label: string
  /** The accessible name. */
  name: string
  value: string
  readOnly: boolean
  /** The account whose contacts are suggested. Without it, there are no suggestions. */
  account?: ContactsAccount
  /** The addresses in the other fields, which are not suggested again. */
  others: string
  onChange(value: string): void
}

/**
 * A group whose members are reviewed before they are added, and the state of the message when the review was opened.
 */
interface Review {
  group: { id: string; name: string }
  prefix: string
  account: ContactsAccount
  opened: string
}

/** A field for addresses separated by commas. The server validates them when the draft is saved or sent. */
export function RecipientField({ label, name, value, readOnly, account, others, onChange }: RecipientFieldProps) {
  const id = useId()
  const input = useRef<HTMLInputElement>(null)
  const [caret, setCaret] = useState(value.length)
  const [focused, setFocused] = useState(false)
  /** Shown behind a complete address while the field has the focus, so that the next one isn't typed into it. */
  const [separator, setSeparator] = useState('')
  const shown = value + separator
  /** Whether the field has the focus, but the click or tap that caused it isn't over. */
  const isEntered = useRef(false)
  /** Whether the user is in another window, and continues here after that. */
  const isAway = useRef(false)
  const [marked, setMarked] = useState('')
  const [dismissed, setDismissed] = useState('')
  const [review, setReview] = useState<Review>()
  const active = focused && !readOnly
  const { typed, suggestions, status, isSearching } = useRecipientSuggestions({
    account,
    text: shown,
    caret,
    others,
    active,
  })
  const open = typed !== undefined && dismissed !== value
  const options = open ? suggestions : []
  const isComplete = isEmailAddress(typed?.query)
  const markedIndex = options.findIndex(({ key }) => key === marked)
  // While the text isn't a complete address, the first suggestion is highlighted unless the user has marked another
  // one.
  const highlighted = markedIndex < 0 && options.length > 0 && !isComplete ? 0 : markedIndex
  useEffect(() => {
    // React doesn't fire focus events while a dialog closes and returns the focus.
    if (!review) setFocused(document.activeElement === input.current)
  }, [review])

  const change = (text: string) => {
    setMarked('')
    setDismissed('')
    setSeparator('')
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
    showInView(input.current)
  }
  const choose = (suggestion: RecipientSuggestion) => {
    if (!typed || !account) return
    if (suggestion.kind === 'email') add(typed.prefix, suggestion.email)
    else setReview({ group: suggestion, prefix: typed.prefix, account, opened: messageState(value, others, account) })
  }
  const keyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return
    const isAccepting = event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey)
    // While the search is running, half a name must not be submitted with Enter, nor left behind with Tab.
    if (isAccepting && open && !isComplete && options.length === 0 && isSearching) event.preventDefault()
    if (event.key === 'Enter' && highlighted < 0 && caret === shown.length && endsWithAddress(shown)) {
      event.preventDefault()
      return change(`${shown}, `)
    }
    if (options.length === 0) return
    const option = options[highlighted]
    if (event.key === 'Escape') setDismissed(value)
    else if (event.key === 'ArrowDown') setMarked(options[(highlighted + 1) % options.length]!.key)
    else if (event.key === 'ArrowUp') setMarked(options.at(highlighted < 0 ? -1 : highlighted - 1)!.key)
    else if (isAccepting && option) choose(option)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div className="composer-field recipient-field">
      <label htmlFor={id}>{label}</label>
      <input
        {...addressInput}
        onPaste={(event) => pasteAddresses(event, ', ')}
        {...(account && comboboxOf(id, options.length > 0, highlighted))}
        ref={input}
        id={id}
        aria-label={name}
        value={shown}
        readOnly={readOnly}
        onChange={({ target }) => {
          // A space separates, too. The keys of Android's keyboards are unknown.
          const text = target.value === `${shown} ` && endsWithAddress(shown) ? `${shown}, ` : target.value
          setCaret(text === target.value ? (target.selectionStart ?? text.length) : text.length)
          change(text)
        }}
        onSelect={(event) => setCaret(event.currentTarget.selectionStart ?? shown.length)}
        onFocus={({ currentTarget }) => {
          setFocused(true)
          if (readOnly || isAway.current || !endsWithAddress(value)) return
          // The Tab key and scripts select the text, scripts after they have set the focus. It is then replaced.
          queueMicrotask(() => {
            const { selectionStart: position, selectionEnd } = currentTarget
            if (position !== selectionEnd) return
            isEntered.current = true
            flushSync(() => setSeparator(', '))
            // In Firefox, the caret is already where the user has clicked, and a new text moves it to the end.
            if (position && position < value.length) currentTarget.setSelectionRange(position, position)
          })
        }}
        onClick={({ currentTarget }) => {
          // On phones, two addresses fill the field, and there is neither space nor a key to get behind them.
          if (isEntered.current && isTouchScreen()) currentTarget.setSelectionRange(shown.length, shown.length)
          isEntered.current = false
        }}
        onBlur={() => {
          setFocused(false)
          setMarked('')
          isAway.current = document.activeElement === input.current
          if (!isAway.current) setSeparator('')
        }}
        onKeyDown={keyDown}
      />
      {open && account && (options.length > 0 || !isComplete) && (
        // Clicking a suggestion must not take the focus from the field.
        // biome-ignore lint/a11y/noStaticElementInteractions: the user presses the options inside
        <div className="recipient-suggestions" onPointerDown={keepFocus} onMouseDown={keepFocus}>
          {options.length > 0 && (
            <div id={`${id}-list`} role="listbox" aria-label={`${name} suggestions`}>
              {options.map((suggestion, index) => (
                // biome-ignore lint/a11y/useKeyWithClickEvents: the field handles the keys
                // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus and refers to the option
                <div
                  key={suggestion.key}
                  ref={index === markedIndex ? showInView : undefined}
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
          changed={readOnly || review.opened !== messageState(value, others, account)}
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

function messageState(value: string, others: string, account?: ContactsAccount): string {
  return JSON.stringify([value, others, account?.id])
}
