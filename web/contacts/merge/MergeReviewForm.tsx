/*
 * Renders the form in which the user picks the contact to keep, requests a review and settles its
 * conflicts before anything is applied. Choices go straight to `MergeRun` through `keep` and
 * `choose` and come back through `useStore`, so the form has no state of its own. Once a review
 * exists, `ReviewResult` shows what would change and hands each conflict to `Conflict`. The
 * functions at the end turn the differing values into text. They accept `unknown`, because the
 * shape of a value varies with the conflict, and unfamiliar shapes end up as JSON.
 */
import type { MergeConflict, MergeReview } from '../../../shared/contacts/contact-merges.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import { useStore } from '../../lib/use-store.ts'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { contactSubtitle } from '../contacts-view.ts'
import { useContacts } from '../use-contacts.ts'
import type { MergeRun, mergeOptions } from './merge-run.ts'

interface MergeReviewFormProps {
  run: MergeRun
  selection: ContactSummary[]
  options: ReturnType<typeof mergeOptions>
  busy: boolean
}

/**
 * Limits the text of an option, counted after runs of whitespace were reduced to one space. The
 * uncut value remains available under "Full values".
 */
const MAX_SUMMARY_LENGTH = 100
/** Data of other programs, which Tavro keeps but doesn't display anywhere else. */
const OTHER_PROGRAMS = /^(vCard\/|prodId$)/

/** Selects the contact to keep, and a value for each conflict. */
export function MergeReviewForm({ run, selection, options, busy }: MergeReviewFormProps) {
  const { keeperId, review, choicesChanged, uncertain } = useStore(run, (state) => state)
  const books = useStore(useContacts(), (state) => state.books)
  // Adds address book names only if another selected contact has the same subtitle. If two
  // contacts both have "555 0100" and are in the books Home and Work, they become "555 0100 ·
  // Home" and "555 0100 · Work". Two empty subtitles also count as equal, which leaves just the
  // book names.
  const subtitleOf = (contact: ContactSummary) => {
    // Compares by reference, so `contact` has to be an element of `selection`. A copy would match
    // its own original and always count as ambiguous.
    const isAmbiguous = selection.some(
      (other) => other !== contact && contactSubtitle(other) === contactSubtitle(contact),
    )
    // `flatMap` drops the empty arrays, so books that don't contain the contact leave no gap. A
    // book id that isn't in `books` adds nothing.
    const names = books.flatMap(({ id, name }) => (isAmbiguous && contact.addressBookIds.includes(id) ? name : []))
    return [contactSubtitle(contact), ...names].filter(Boolean).join(' · ')
  }
  return (
    <>
      <p>
        Combine 2 to 10 contacts. First save the combined record and update visible group memberships and relationships.
        Removing the duplicates is a separate review.
      </p>
      <Field label="Contact identity to keep">
        <select value={keeperId} disabled={busy || !options.review} onChange={(event) => run.keep(event.target.value)}>
          {selection.map((contact) => (
            <option key={contact.id} value={contact.id}>
              {[contact.name, subtitleOf(contact)].filter(Boolean).join(' · ')}
            </option>
          ))}
        </select>
      </Field>
      <ul className="merge-contacts" aria-label="Contacts to merge">
        {selection.map((contact) => (
          <li key={contact.id}>
            <strong>{contact.name}</strong>
            <small>{subtitleOf(contact) || 'No email or phone'}</small>
          </li>
        ))}
      </ul>
      {review && <ReviewResult run={run} review={review} disabled={busy || !options.review} />}
      {choicesChanged && <StatusLine>Choices changed. Update the review before applying.</StatusLine>}
      {uncertain && <p>A saved merge may exist. Open recovery history before starting another merge.</p>}
      <div className="button-row">
        <button
          type="button"
          className={review && !choicesChanged ? undefined : 'primary'}
          disabled={busy || !options.review}
          onClick={run.review}
        >
          {review ? 'Update review' : 'Review selected contacts'}
        </button>
        <button type="button" className="primary" disabled={busy || !options.apply} onClick={run.apply}>
          Apply contact updates
        </button>
      </div>
    </>
  )
}

interface ReviewResultProps {
  run: MergeRun
  review: MergeReview
  disabled: boolean
}

/**
 * Stays visible after `choose`, which keeps the old review and only marks it as outdated, so
 * several conflicts can be settled before one new review. Until then the preview still reflects
 * the earlier choices. `keep` discards the review, and this part disappears with it.
 */
function ReviewResult({ run, review, disabled }: ReviewResultProps) {
  const { contacts, conflicts, references, referenceCount, combined } = review
  const books = useStore(useContacts(), (state) => state.books)
  // The books that hold at least one of the contacts. With one contact in Home and another in Home
  // and Work, the result has two books and the note about access appears. If both are only in
  // Home, there is one book and no note.
  const targetBooks = books.filter(({ id }) => contacts.some(({ addressBookIds }) => addressBookIds.includes(id)))
  return (
    <>
      <h3>Resolve differences</h3>
      {conflicts.length === 0 && (
        <p>No conflicting fields. Distinct emails, numbers and other collection entries will be combined.</p>
      )}
      {conflicts.map((conflict) => (
        <Conflict key={conflict.key} run={run} conflict={conflict} contacts={contacts} disabled={disabled} />
      ))}
      <h3>
        {referenceCount} related {referenceCount === 1 ? 'record' : 'records'} to update
      </h3>
      <ul hidden={references.length === 0}>
        {references.map(({ id, name, kind }) => (
          <li key={id}>
            {name} ({kind === 'group' ? 'group' : 'relationship'})
          </li>
        ))}
      </ul>
      {targetBooks.length > 1 && (
        <p>
          The combined contact will be in {targetBooks.map(({ name }) => name).join(', ')}. Everyone with access to one
          of these address books can see the whole contact.
        </p>
      )}
      <details>
        <summary>Combined record preview</summary>
        <pre className="merge-value">{displayValue(combined)}</pre>
      </details>
    </>
  )
}

interface ConflictProps {
  run: MergeRun
  conflict: MergeConflict
  contacts: ContactSummary[]
  disabled: boolean
}

function Conflict({ run, conflict: { key, label, selected, options }, contacts, disabled }: ConflictProps) {
  // A choice of the user takes precedence over the one in the review. Choices map the key of a
  // conflict to a contact id, so `{ name: 'b' }` takes the name from contact `b`. Without either,
  // the empty string selects the disabled "Choose a value" entry.
  const selectedId = useStore(run, ({ choices }) => choices[key]) ?? selected ?? ''
  const nameOf = (id: string) => contacts.find((contact) => contact.id === id)?.name ?? 'Contact'
  // Summarized together, because one value without a distinct short text switches all of them to
  // JSON. The result has the order of `options`, which the index below relies on.
  const summaries = summarizeValues(options.map(({ value }) => value))
  return (
    <div className="card">
      <Field label={label}>
        <select
          aria-label={`Use value for ${label}`}
          value={selectedId}
          disabled={disabled}
          onChange={(event) => run.choose(key, event.target.value)}
        >
          <option value="" disabled>
            Choose a value
          </option>
          {options.map(({ contactId }, index) => (
            <option key={contactId} value={contactId}>
              {nameOf(contactId)} · {summaries[index]?.replace(/\s+/g, ' ').slice(0, MAX_SUMMARY_LENGTH)}
            </option>
          ))}
        </select>
      </Field>
      {OTHER_PROGRAMS.test(key) && (
        <p className="merge-hint">
          Other programs stored this with the contacts. If you are not sure, use the value of the contact that you keep.
        </p>
      )}
      <details>
        <summary>Full values</summary>
        {options.map(({ contactId, value }) => (
          <div key={contactId}>
            <strong>{nameOf(contactId)}</strong>
            <pre className="merge-value">{displayValue(value)}</pre>
          </div>
        ))}
      </details>
    </div>
  )
}

/** Short texts for names and vCard properties. If different values have the same text, all are displayed as JSON. */
function summarizeValues(values: unknown[]): string[] {
  // `vcardText` returns an empty string for values it can't describe, and `||` then tries
  // `nameText`. If that is empty too, the check below rejects the short texts.
  const shortTexts = values.map((value) => vcardText(value) || nameText(value))
  const fullTexts = values.map(displayValue)
  // Compares the number of distinct texts. Two names that both read "Bo" but differ in another
  // property give 1 short text and 2 full texts, so JSON is used to make the difference visible.
  // Two identical values give 1 and 1 and keep the short text.
  return shortTexts.every(Boolean) && new Set(shortTexts).size === new Set(fullTexts).size ? shortTexts : fullTexts
}

/** For example "x-spouse: Bo, x-shoe: 39". */
function vcardText(value: unknown): string {
  // Anything but an array becomes an empty list, which passes `every` and joins to an empty
  // string. Otherwise each row needs at least four elements, with the name at index 0 and the
  // value at index 3: `['x-shoe', {}, 'text', '39']` becomes "x-shoe: 39". A single shorter row
  // makes the whole result empty.
  const properties: unknown[] = Array.isArray(value) ? value : []
  return properties.every((row) => Array.isArray(row) && row.length > 3)
    ? properties.map((row) => `${(row as unknown[])[0]}: ${(row as unknown[])[3]}`).join(', ')
    : ''
}

/**
 * Expects an object with a `name` object inside and returns an empty string for other shapes. A
 * `full` of "Bo Li" with the components given "Bo" and surname "Li" becomes "Bo Li (given Bo,
 * surname Li)".
 */
function nameText(value: unknown): string {
  const name = isObject(value) && isObject(value.name) ? value.name : {}
  const components: unknown[] = Array.isArray(name.components) ? name.components : []
  // Components without a text value are left out, so they can't produce entries with a kind only.
  const parts = components.flatMap((part) =>
    isObject(part) && isNonEmptyString(part.value) ? `${part.kind} ${part.value}` : [],
  )
  return [isNonEmptyString(name.full) && name.full, parts.length > 0 && `(${parts.join(', ')})`]
    .filter(Boolean)
    .join(' ')
}

/** Sorts properties, because mail servers return them in a different order each time. */
function displayValue(value: unknown): string {
  if (typeof value === 'string') return value
  // `JSON.stringify` also calls this for nested members, so the properties are sorted at each
  // depth. Otherwise equal values could produce different texts and be counted as distinct in
  // `summarizeValues`.
  const withSortedProperties = (_: string, member: unknown) =>
    isObject(member) ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => (a < b ? -1 : 1))) : member
  // `JSON.stringify` returns undefined for undefined, which `??` turns into the same text as null.
  return value === null ? 'No value' : (JSON.stringify(value, withSortedProperties, 2) ?? 'No value')
}
