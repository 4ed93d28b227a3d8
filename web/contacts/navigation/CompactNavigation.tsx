/*
 * Shows the choice of account, address book and contact kind, followed by the permitted contact
 * tools, and sends each change to the contacts store. The current values come from the `view` of
 * that store, so the component has no state of its own. While contacts are being selected, the
 * kind and the tools are hidden, but account and address book can still be changed.
 */
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { Field } from '../../ui/Field.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { contactTools } from '../contact-actions.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'

/**
 * An empty value stands for no restriction to a kind. `as const` keeps the literal types, so
 * `onChange` passes on more than a plain string.
 */
const KINDS = [
  { value: '', label: 'All contacts' },
  { value: 'group', label: 'Groups' },
] as const

/** The navigation above the list, for layouts without a navigation column. */
export function CompactNavigation() {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { kind, bookId } = useStore(contacts, ({ view }) => view)
  const books = useStore(contacts, (state) => state.books)
  // An empty selection also counts as selecting; only null ends it.
  const isSelecting = useStore(contacts, ({ selection }) => selection !== null)
  return (
    <>
      <AccountSelect
        label="Contact account"
        accounts={source.accounts}
        value={accountId}
        onChange={(id) => contacts.showAccount(id)}
      />
      <Field label="Address book">
        <select value={bookId} onChange={(event) => contacts.show({ bookId: event.target.value })}>
          <option value="">Subscribed</option>
          <NamedOptions items={books} />
        </select>
      </Field>
      {!isSelecting && (
        <>
          <SegmentedControl
            label="Contact view"
            options={KINDS}
            value={kind}
            onChange={(value) => contacts.show({ kind: value })}
          />
          {contactTools(contacts)
            .filter(({ allowed }) => allowed)
            .map(({ id, label, run }) => (
              <button key={id} type="button" onClick={run}>
                {label}
              </button>
            ))}
        </>
      )}
    </>
  )
}
