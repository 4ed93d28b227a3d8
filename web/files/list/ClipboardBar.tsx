/*
 * Shows how many items wait to be copied or moved, with buttons to paste or to forget them. It
 * watches both the files store and its list, and renders nothing while the clipboard is empty.
 */
import { pluralize } from '../../lib/pluralize.ts'
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useFiles } from '../use-files.ts'

/** Shows the clipboard, and pastes it into the current folder. */
export function ClipboardBar() {
  const files = useFiles()
  const clipboard = useStore(files, (state) => state.clipboard)
  // Until a page has loaded there is no `lastPage`, so pasting stays disabled until the folder is
  // known to allow new items.
  const mayPaste = useStore(files.list, ({ lastPage }) => lastPage?.mayCreate === true)
  if (!clipboard) return null
  return (
    <div className="files-selection" role="group" aria-label="File clipboard">
      <span role="status">
        {pluralize(clipboard.items.length, 'item')} ready to {clipboard.mode === 'copy' ? 'copy' : 'move'}
      </span>
      <button type="button" disabled={!mayPaste} onClick={files.paste}>
        <Icon name="clipboard-paste" />
        Paste here
      </button>
      <button type="button" className="quiet" onClick={() => files.set({ clipboard: null })}>
        Clear clipboard
      </button>
    </div>
  )
}
