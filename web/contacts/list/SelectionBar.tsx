/*
 * Shows how many contacts are selected, together with the bulk actions for them. The actions
 * arrive complete with label, permission and handler, so this bar only renders them as buttons.
 * Leaving selection mode sets the selection to null, because an empty array would keep the bar
 * open.
 */
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { useStore } from '../../lib/use-store.ts'
import { CLASS } from '../../ui/class-names.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { showInView } from '../../ui/show-in-view.ts'
import { selectionActions } from '../contact-actions.ts'
import { useContacts } from '../use-contacts.ts'

/** The actions for the selected contacts. */
export function SelectionBar({ selection }: { selection: ContactSummary[] }) {
  const contacts = useContacts()
  // Needed only to disable the button for selecting loaded contacts while there are none.
  const loadedCount = useStore(contacts.list, ({ rows }) => rows.length)
  return (
    // On a small phone that lies on its side, it would be below the window.
    <footer
      ref={showInView}
      className={`${CLASS.listFooter} ${CLASS.bulkActions}`}
      role="group"
      aria-label="Contact selection"
    >
      <span role="status" title="Up to 200. Changing the view clears selection.">
        {selection.length} selected
      </span>
      <button type="button" className="quiet" disabled={loadedCount === 0} onClick={contacts.selectLoaded}>
        Select loaded
      </button>
      {selectionActions(contacts, selection).map(({ id, icon, label, allowed, run }) => (
        <IconButton key={id} name={icon} label={label} disabled={!allowed} onClick={run} />
      ))}
      <IconButton name="x" label="Done" onClick={() => contacts.set({ selection: null })} />
    </footer>
  )
}
