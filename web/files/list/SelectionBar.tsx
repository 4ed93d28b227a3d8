/*
 * Shows the size of the selection and the actions that can be applied to it. Actions that aren't
 * allowed are left out, while allowed ones stay visible but disabled until something is selected.
 */
import { useStore } from '../../lib/use-store.ts'
import { selectionActions } from '../file-actions.ts'
import { MAX_SELECTED } from '../files-store.ts'
import { useFiles } from '../use-files.ts'

/** The actions for the selected items. */
export function SelectionBar() {
  const files = useFiles()
  const selection = useStore(files, (state) => state.selection)
  // Only loaded rows can be added by 'Select loaded', so the button is disabled without any, and
  // also once the selection has reached its maximum.
  const loadedCount = useStore(files.list, ({ rows }) => rows).length
  return (
    <div className="files-selection" role="group" aria-label="File selection">
      <span role="status">
        {selection.length} selected (up to {MAX_SELECTED})
      </span>
      <button
        type="button"
        className="quiet"
        disabled={loadedCount === 0 || selection.length === MAX_SELECTED}
        onClick={files.selectLoaded}
      >
        Select loaded
      </button>
      {selectionActions(files, selection)
        .filter(({ allowed }) => allowed)
        .map(({ id, label, run }) => (
          <button key={id} type="button" disabled={selection.length === 0} onClick={run}>
            {label}
          </button>
        ))}
      <button type="button" onClick={files.endSelection}>
        Done selecting
      </button>
    </div>
  )
}
