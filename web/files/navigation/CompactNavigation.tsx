/*
 * Lets the user switch account and collection with two compact controls. Both read the current
 * view from the files store and change it through the store's methods, so they hold no state of
 * their own.
 */
import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { COLLECTIONS } from '../files-view.ts'
import { useFiles, useFilesSource } from '../use-files.ts'

/**
 * Built once, since the collections are constant. Only 'folder' gets a label that differs from its
 * name.
 */
const OPTIONS = COLLECTIONS.map(({ id, name }) => ({ value: id, label: id === 'folder' ? 'Folders' : name }))

/** Like `FilesNavigation`, but above the list. Used if the window has no navigation column. */
export function CompactNavigation() {
  const files = useFiles()
  const { accountId, collection } = useStore(files, ({ view }) => view)
  return (
    <>
      <AccountSelect
        ariaLabel="File account"
        accounts={useFilesSource().accounts}
        value={accountId}
        onChange={(id) => files.showAccount(id)}
      />
      <SegmentedControl
        label="File collections"
        options={OPTIONS}
        value={collection}
        onChange={(id) => files.showCollection(id)}
      />
    </>
  )
}
