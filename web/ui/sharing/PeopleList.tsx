/*
 * Lists who has access to an item, offers a search for others, and turns a click on a person's
 * button into an `AccessChoice` for the parent. Granted rights are first reduced to those that the
 * item offers, while a removal carries null. The search has its own state: the typed query, the
 * query that was sent, and the request. Its results only count while both queries are equal.
 */
import { useRef, useState } from 'react'
import type {
  ShareDetail,
  ShareEntry,
  SharePeople,
  SharePerson,
  ShareRights,
} from '../../../shared/accounts/sharing.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { isTouchScreen } from '../../lib/touch-screen.ts'
import { Field } from '../Field.tsx'
import { Form } from '../Form.tsx'
import { StatusLine } from '../StatusLine.tsx'
import { showInView } from '../show-in-view.ts'
import { useLatestRequest } from '../use-latest-request.ts'
import type { AccessChoice } from './SharingDialog.tsx'
import { addressOf, rightsText, type SharingKind, type SharingSource } from './sharing-kind.ts'

/**
 * Compared with the length of the trimmed query, so spaces alone don't enable the button. The
 * query is sent as it was typed.
 */
const MIN_QUERY_LENGTH = 2

interface PeopleListProps {
  kind: SharingKind
  source: SharingSource
  detail: ShareDetail
  disabled: boolean
  onChoose(choice: AccessChoice): void
}

/** Lists the people who have access, with a search for others. */
export function PeopleList({ kind, source, detail, disabled, onChoose }: PeopleListProps) {
  const { entries, closedTo = [], rights: availableRights, directoryNotice } = detail
  // Writes true or false for each available right and drops the others. If read and write are
  // available, { read: true, admin: true } becomes { read: true, write: false }.
  const choose = (person: SharePerson, rights: ShareRights) =>
    onChoose({ person, rights: Object.fromEntries(availableRights.map((right) => [right, rights[right] === true])) })
  // The search can also return people who already have access. Editing then starts from their
  // current rights, since starting from the default would take rights away when it is saved.
  // Anybody else starts with the read right alone.
  const edit = (person: SharePerson) =>
    choose(person, entries.find(({ id }) => id === person.id)?.rights ?? { [kind.readRight]: true })
  return (
    <>
      <h3>People with direct access</h3>
      {entries.length === 0 && <p>{kind.unshared ?? 'No direct shares.'}</p>}
      <ul className="access-list">
        {entries.map((entry) => (
          <li key={entry.id}>
            <EntryText kind={kind} entry={entry} />
            <button
              type="button"
              aria-description={entry.person.name}
              disabled={disabled}
              onClick={() => edit(entry.person)}
            >
              Edit access
            </button>
            <button
              type="button"
              aria-description={entry.person.name}
              disabled={disabled}
              onClick={() => onChoose({ person: entry.person, rights: null })}
            >
              Remove
            </button>
          </li>
        ))}
      </ul>
      {closedTo.length > 0 && (
        <>
          <h3>Access to the parent folder, but not to this one</h3>
          <ul className="access-list">
            {closedTo.map((entry) => (
              <li key={entry.id}>
                <EntryText kind={kind} entry={entry} />
                <button
                  type="button"
                  aria-description={entry.person.name}
                  disabled={disabled}
                  onClick={() => choose(entry.person, entry.rights)}
                >
                  Give access
                </button>
              </li>
            ))}
          </ul>
        </>
      )}
      {directoryNotice ? (
        <p role="status">{directoryNotice}</p>
      ) : (
        <PeopleSearch source={source} id={detail.id} disabled={disabled} onChoose={edit} />
      )}
    </>
  )
}

/**
 * Used by both lists. It gets the rights as they are in the entry, so a right without a label
 * appears as an additional permission here, even if the item doesn't offer it for editing.
 */
function EntryText({ kind, entry: { person, rights } }: { kind: SharingKind; entry: ShareEntry }) {
  return (
    <span>
      <strong>{person.name}</strong> {addressOf(person)}
      <small>{rightsText(kind, rights)}</small>
    </span>
  )
}

interface PeopleSearchProps {
  source: SharingSource
  id: string
  disabled: boolean
  /**
   * Passes the person alone. `edit` in the list adds the rights to start with.
   */
  onChoose(person: SharePerson): void
}

/**
 * Searches when the form is submitted, not while people type. It isn't rendered if the detail has
 * a directory notice, which takes its place.
 */
function PeopleSearch({ source, id, disabled, onChoose }: PeopleSearchProps) {
  const [query, setQuery] = useState('')
  /** The query of the current results. */
  const [searchedQuery, setSearchedQuery] = useState('')
  const { data: people, busy, error, run, cancel } = useLatestRequest<SharePeople>('People could not load.')
  const input = useRef<HTMLInputElement>(null)
  // Undefined as soon as the text in the field differs from the query that was sent. After a
  // search for "Ann", typing "Anna" hides the people at once, so nobody picks one from a list that
  // doesn't fit the text.
  const results = searchedQuery === query && !busy && !error ? people : undefined

  const search = () => {
    // Has to be set with each search, since results and errors are hidden while it differs from
    // the text in the field.
    setSearchedQuery(query)
    // Hides the keyboard of the screen, which covers the results.
    if (isTouchScreen()) input.current?.blur()
    run((signal) => source.people(id, query, signal))
  }
  return (
    <>
      <Form className="people-search" onSubmit={search}>
        <Field label="Find a person or group">
          <input
            ref={input}
            type="text"
            maxLength={200}
            placeholder="Name or email address"
            value={query}
            disabled={disabled}
            onChange={(event) => {
              // Gives up a search that is still running, since its answer would belong to the
              // previous text.
              cancel()
              setQuery(event.target.value)
            }}
          />
        </Field>
        <button type="submit" className="button" disabled={disabled || busy || query.trim().length < MIN_QUERY_LENGTH}>
          {busy ? 'Searching...' : 'Search'}
        </button>
      </Form>
      <StatusLine error={searchedQuery === query ? error : ''}>{results && statusText(results)}</StatusLine>
      {results?.items.map((person, index) => (
        <button
          key={person.id}
          ref={index === 0 ? showInView : undefined}
          type="button"
          className="button person"
          disabled={disabled}
          onClick={() => onChoose(person)}
        >
          <strong>{person.name}</strong>
          <small>
            {addressOf(person)}
            {person.type === 'group' && ' (group)'}
          </small>
        </button>
      ))}
    </>
  )
}

/**
 * `more` is checked first, because the number of listed people would be too low as a count of
 * matches. An empty list gets a text of its own instead of a count of zero.
 */
function statusText({ items, more }: SharePeople): string {
  if (more) return 'More people may match. Enter a more specific name or email.'
  return items.length > 0 ? pluralize(items.length, 'match', 'matches') : 'No matching people available for sharing.'
}
