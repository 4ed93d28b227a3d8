/*
 * Lets the user choose an account and a collection in a column of entries. The selected values
 * come from the view in the files store, and a choice goes back through the store's methods, which
 * keeps other controls for the same view in step.
 */
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { COLLECTIONS } from '../files-view.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import '../../ui/navigation.css'

/** The accounts and collections in the navigation column. */
export function FilesNavigation() {
  const files = useFiles()
  // May be missing, hence the optional call below. The collection then still changes, and there is
  // just no navigation to close.
  const slots = useShellSlots()
  const { accountId, collection } = useStore(files, ({ view }) => view)
  return (
    <div className="files-navigation">
      <AccountSelect
        ariaLabel="File account"
        accounts={useFilesSource().accounts}
        value={accountId}
        onChange={(id) => files.showAccount(id)}
      />
      <p className="files-library-label">YOUR LIBRARY</p>
      <nav aria-label="File collections">
        {COLLECTIONS.map(({ id, name, icon }) => (
          <NavigationEntry
            key={id}
            icon={icon}
            name={name}
            selected={id === collection}
            onOpen={() => {
              // The navigation is closed even if the chosen collection was already selected.
              files.showCollection(id)
              slots?.closeNavigation()
            }}
          />
        ))}
      </nav>
    </div>
  )
}
