import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { includesUid } from '../../../shared/contacts/uid-forms.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { Field } from '../../ui/Field.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useContactSearch } from '../../workspace/recipients/use-contact-search.ts'
import { useContactAccount } from '../use-contacts.ts'
import { contactSubtitle } from '../contacts-view.ts'

interface GroupMemberPickerProps {
  /** Absent while the group is new. */
  id: string | undefined
  /** A group cannot contain itself. */
  ownUid: string | undefined
  members: string[]
  onChange(members: string[]): void
}

const MOST_MEMBERS = 500
const MOST_CANDIDATES = 20
const STATUS = { searching: 'Loading contacts...', done: '', failed: 'Server search is unavailable.' }

/** Who is in a group, and whom to add, from any account of the sign-in. */
export function GroupMemberPicker({ id, ownUid, members, onChange }: GroupMemberPickerProps) {
  const { source, accountId } = useContactAccount()
  const [searched, setSearched] = useState(accountId)
  const [words, setWords] = useState('')
  const candidatesOf = (found: ContactSummary[]) =>
    [...new Map(found.map((contact) => [contact.uid, contact])).values()]
      .filter(({ uid }) => uid && uid !== ownUid && !includesUid(uid, members))
      .slice(0, MOST_CANDIDATES)
  const { matches, state } = useContactSearch({
    contacts: source,
    accountId: searched,
    words: words.trim(),
    isEnough: (found) => candidatesOf(found).length === MOST_CANDIDATES,
  })
  const names = useNames(id, matches)
  const candidates = candidatesOf(matches)
  /** The next one takes its place under the pointer and the keyboard, though the list above has grown. */
  const add = (button: HTMLButtonElement, uid: string) => {
    const list = button.closest('ul')!
    const place = [...list.children].indexOf(button.closest('li')!)
    const { top } = list.getBoundingClientRect()
    const isFocused = document.activeElement === button
    flushSync(() => onChange([...members, uid]))
    list.closest('.scroller')!.scrollTop += list.getBoundingClientRect().top - top
    if (isFocused) list.children[place]?.querySelector('button')?.focus({ preventScroll: true })
  }
  return (
    <section className="card" aria-label="Group members">
      <h3>Members ({members.length})</h3>
      <p className="note">
        Members can come from any connected address book. Unavailable references are kept until you explicitly remove
        them.
      </p>
      <ul className="member-list">
        {members.map((uid, index) => (
          <li key={uid}>
            <span>
              {names.get(uid) ?? (
                <>
                  Contact reference kept <small>Load its contact account to resolve the name.</small>
                </>
              )}
            </span>
            <IconButton
              name="x"
              label={`Remove member ${index + 1}`}
              onClick={() => onChange(members.filter((one) => one !== uid))}
            />
          </li>
        ))}
      </ul>
      <AccountSelect
        label="Find members in"
        accounts={source.accounts}
        value={searched}
        onChange={(id) => {
          setSearched(id)
          setWords('')
        }}
      />
      <Field label="Find contacts">
        <input
          type="text"
          aria-label="Find group members"
          placeholder="Name or email"
          maxLength={500}
          value={words}
          onChange={(event) => setWords(event.target.value)}
          // It searches and does not save the group.
          onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
        />
      </Field>
      <StatusLine>{STATUS[state]}</StatusLine>
      <ul className="member-list">
        {candidates.map((contact) => (
          <li key={contact.uid}>
            <span>
              <strong>{contact.name}</strong> <small>{contactSubtitle(contact)}</small>
            </span>
            <button
              type="button"
              aria-label={`Add ${contact.name} to group`}
              disabled={members.length >= MOST_MEMBERS}
              onClick={({ currentTarget }) => add(currentTarget, contact.uid)}
            >
              Add
            </button>
          </li>
        ))}
      </ul>
      {state === 'done' && candidates.length === 0 && (
        <p className="note">No other matching contacts in this account.</p>
      )}
    </section>
  )
}

/** The names of who is in the group, and of all contacts that were seen here, whichever account is searched now. */
function useNames(groupId: string | undefined, seen: ContactSummary[]): Map<string, string> {
  const { source, accountId } = useContactAccount()
  const [names, setNames] = useState(new Map<string, string>())
  useEffect(() => {
    if (seen.length) setNames((before) => new Map([...before, ...seen.map(({ uid, name }) => [uid, name] as const)]))
  }, [seen])
  useEffect(() => {
    if (!groupId) return
    const stop = new AbortController()
    const read = async () => {
      let place: { position?: number; state?: string } = {}
      for (;;) {
        const { items, nextPosition, state } = await source.group(accountId, groupId, place, stop.signal)
        const found = items.flatMap(({ uid, contacts: [contact] }) => (contact ? [[uid, contact.name] as const] : []))
        setNames((before) => new Map([...before, ...found]))
        if (nextPosition === null) return
        place = { position: nextPosition, state }
      }
    }
    // Whoever has no name here is kept as a reference.
    read().catch(() => {})
    return () => stop.abort()
  }, [source, accountId, groupId])
  return names
}
