/*
 * Shows the members of a group above a contact search whose results can be added to it. The parent
 * owns the list of uids: adding and removing call onChange with a new array, and the next render
 * drops added contacts from the candidates. The account to search starts as the current one and
 * can be switched without touching the members. Names are collected separately from the uids, from
 * the stored group and from search results, so a member whose name isn't known yet still appears
 * and can be removed.
 */
import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { includesUid } from '../../../shared/contacts/uid-forms.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { Field } from '../../ui/Field.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useContactSearch } from '../../workspace/recipients/use-contact-search.ts'
import { contactSubtitle } from '../contacts-view.ts'
import { useContactAccount } from '../use-contacts.ts'

interface GroupMemberPickerProps {
  /** Undefined for a new group. */
  id: string | undefined
  /** The uid of the group, which can't contain itself. */
  ownUid: string | undefined
  members: string[]
  onChange(members: string[]): void
}

/**
 * Reaching this number disables the Add buttons. Existing members stay and can still be removed.
 */
const MAX_MEMBERS = 500
const MAX_CANDIDATES = 20
const STATUS_TEXTS = { searching: 'Loading contacts...', failed: 'Server search is unavailable.' }

/** Edits the members of a group. They can be in any account of the user. */
export function GroupMemberPicker({ id, ownUid, members, onChange }: GroupMemberPickerProps) {
  const { source, accountId } = useContactAccount()
  const [searchAccountId, setSearchAccountId] = useState(accountId)
  const [query, setQuery] = useState('')
  // Turns search results into what the user can add. The map keeps one contact per uid, the last
  // one found, because the uid is the key of the list and the value stored in the group. Contacts
  // without a uid can't be referenced, so they are dropped. The limit comes last, so that excluded
  // contacts don't use up places.
  const toCandidates = (contacts: ContactSummary[]) =>
    [...new Map(contacts.map((contact) => [contact.uid, contact])).values()]
      .filter(({ uid }) => uid && uid !== ownUid && !includesUid(uid, members))
      .slice(0, MAX_CANDIDATES)
  const { matches, state } = useContactSearch({
    contacts: source,
    accountId: searchAccountId,
    searchText: query.trim(),
    // Counts candidates instead of raw matches. If 5 of 20 matches are members already, 15
    // candidates remain and the search isn't told that it has enough.
    isEnough: (contacts) => toCandidates(contacts).length === MAX_CANDIDATES,
  })
  const names = useMemberNames(id, matches)
  const candidates = toCandidates(matches)
  /**
   * Adds a member and keeps the list of candidates in place although the one above grows. The focus moves to the next
   * candidate.
   */
  const add = (button: HTMLButtonElement, uid: string) => {
    const list = button.closest('ul')!
    const index = [...list.children].indexOf(button.closest('li')!)
    // Measured before the change, as the reference for the scroll correction. If the list starts
    // at 300 and the new member pushes it down to 340, the scroller moves by 40 and the list
    // appears to stand still.
    const { top } = list.getBoundingClientRect()
    const isFocused = document.activeElement === button
    // Rendering has to finish here, because the following lines measure and focus the updated DOM.
    // With a deferred render, the difference would be 0 and the old button would still be at this
    // index.
    flushSync(() => onChange([...members, uid]))
    list.closest('.scroller')!.scrollTop += list.getBoundingClientRect().top - top
    // The added contact has left the list, so its index now belongs to the one after it. After the
    // last candidate there is no such element and the focus isn't moved.
    if (isFocused) list.children[index]?.querySelector('button')?.focus({ preventScroll: true })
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
              description={names.get(uid)}
              onClick={() => onChange(members.filter((member) => member !== uid))}
            />
          </li>
        ))}
      </ul>
      <AccountSelect
        label="Find members in"
        accounts={source.accounts}
        value={searchAccountId}
        onChange={(id) => {
          // The query is cleared too, so the new account starts with its unfiltered contacts.
          setSearchAccountId(id)
          setQuery('')
        }}
      />
      <Field label="Find contacts">
        <input
          type="text"
          aria-label="Find group members"
          placeholder="Name or email"
          maxLength={500}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          // Otherwise, Enter would save the group.
          onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
        />
      </Field>
      <StatusLine>{state === 'done' ? resultText(candidates.length, query) : STATUS_TEXTS[state]}</StatusLine>
      <ul className="member-list">
        {candidates.map((contact) => (
          <li key={contact.uid}>
            <span>
              <strong>{contact.name}</strong> <small>{contactSubtitle(contact)}</small>
            </span>
            <button
              type="button"
              aria-label={`Add ${contact.name} to group`}
              disabled={members.length >= MAX_MEMBERS}
              onClick={({ currentTarget }) => add(currentTarget, contact.uid)}
            >
              Add
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}

/**
 * A full list may be cut off, so 20 candidates read "First 20 matches" while 19 are reported as an
 * exact count. Without a query, a non-empty list needs no message.
 */
function resultText(count: number, query: string): string {
  if (count === 0) return 'No other matching contacts in this account.'
  if (!query.trim()) return ''
  return count === MAX_CANDIDATES ? `First ${count} matches` : pluralize(count, 'match', 'matches')
}

/** The names of the group's members and of all contacts found so far, including those in other accounts. */
function useMemberNames(groupId: string | undefined, contacts: ContactSummary[]): Map<string, string> {
  const { source, accountId } = useContactAccount()
  const [names, setNames] = useState(new Map<string, string>())
  useEffect(() => {
    // Merging keeps names from earlier searches, so an added member doesn't lose its name when the
    // query changes. The updater form matters because the effect below writes to the same map.
    if (contacts.length)
      setNames((before) => new Map([...before, ...contacts.map(({ uid, name }) => [uid, name] as const)]))
  }, [contacts])
  useEffect(() => {
    if (!groupId) return
    const stop = new AbortController()
    const read = async () => {
      let continuation: { position?: number; state?: string } = {}
      // Reads the group page by page until there is no next position. Each page is merged at once,
      // so names that have arrived remain if a later page fails. The state of a page is passed on
      // with the position of the next.
      for (;;) {
        const { items, nextPosition, state } = await source.group(accountId, groupId, continuation, stop.signal)
        const newNames = items.flatMap(({ uid, contacts: [contact] }) =>
          contact ? [[uid, contact.name] as const] : [],
        )
        setNames((before) => new Map([...before, ...newNames]))
        if (nextPosition === null) return
        continuation = { position: nextPosition, state }
      }
    }
    // Members without a name are displayed as a reference.
    read().catch(() => {})
    // Ends the reading when the group or the account changes or the picker is closed.
    return () => stop.abort()
  }, [source, accountId, groupId])
  return names
}
