import { useStore } from '../../lib/use-store.ts'
import { AccountSelect } from '../../ui/AccountSelect.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { useFiles, useFilesSource } from '../use-files.ts'
import { COLLECTIONS } from '../view.ts'

const OPTIONS = COLLECTIONS.map(({ id, name }) => ({ value: id, label: id === 'folder' ? 'Folders' : name }))

/** The same above the list, where the frame has no column for it. */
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
        onChange={(wanted) => files.showCollection(wanted)}
      />
    </>
  )
}
