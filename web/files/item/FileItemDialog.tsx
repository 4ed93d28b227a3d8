import { useId } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { FilePlace, ItemChange } from '../file-dialog.ts'
import { splitEnding } from '../file-names.ts'
import { fileKindLabel, moveNotice, pathText, shownName } from '../file-texts.ts'
import { DestinationPicker } from '../folders/DestinationPicker.tsx'
import { useItemChange } from './use-item-change.ts'

const WORDS = {
  'new-folder': { title: 'New folder', verb: 'Save', done: 'Folder ready.' },
  rename: { title: 'Rename item', verb: 'Save', done: 'Name updated.' },
  move: { title: 'Move item', verb: 'Move here', done: 'Item moved.' },
  delete: { title: 'Delete item', verb: 'Delete permanently', done: 'Item removed.' },
}

/** Makes one change of one item, or a new folder. */
export function FileItemDialog(props: ItemChange & FilePlace & { onClose(): void }) {
  const { kind, accountId, page, onClose } = props
  const { title, verb, done } = WORDS[kind]
  const change = useItemChange(props, done)
  const { item, isReady, open, outdated, notice, busy, error } = change
  const locked = busy || open
  const formId = useId()
  return (
    <Dialog
      area="YOUR FILES"
      title={title}
      closeLabel="Close file action"
      busy={busy}
      hasUnsavedWork={busy}
      onClose={onClose}
      footer={
        <>
          <button type="button" disabled={busy} onClick={onClose}>
            Close
          </button>
          <button
            type="submit"
            form={formId}
            className={kind === 'delete' ? 'danger' : 'primary'}
            aria-busy={busy}
            disabled={busy || (!open && (!isReady || outdated))}
          >
            {busy ? (outdated ? 'Loading...' : 'Saving...') : open ? 'Retry same action' : verb}
          </button>
        </>
      }
    >
      <Form id={formId} onSubmit={change.submit}>
        {item && (
          <p>
            <strong dir="auto">{shownName(item)}</strong> <small className="note">{fileKindLabel(item)}</small>
          </p>
        )}
        {(kind === 'new-folder' || kind === 'rename') && (
          <Field label={kind === 'rename' ? 'Name' : 'Folder name'}>
            <input
              type="text"
              data-autofocus
              required
              maxLength={1024}
              dir="auto"
              disabled={locked}
              value={change.name}
              onFocus={({ target }) => target.setSelectionRange(0, stemLength(target.value, item))}
              onChange={(event) => change.setName(event.target.value)}
            />
          </Field>
        )}
        {kind === 'new-folder' && <p className="note">Folder: {pathText(page.breadcrumbs)}</p>}
        {kind === 'move' && item && (
          <>
            <DestinationPicker
              accountId={accountId}
              initialParent={item.parentId}
              excluded={[item.id]}
              disabled={locked}
              onChange={change.setDestination}
            />
            {moveNotice([item]) && <p className="note">{moveNotice([item])}</p>}
          </>
        )}
        {kind === 'delete' && item && (
          <>
            <p>{item.kind === 'folder' ? EMPTY_FOLDER : 'This permanently deletes this item. There is no Undo.'}</p>
            <CheckField
              data-autofocus
              label={item.kind === 'folder' ? 'Delete this empty folder' : 'Delete this item'}
              disabled={locked}
              checked={change.confirmed}
              onChange={(event) => change.setConfirmed(event.target.checked)}
            />
          </>
        )}
      </Form>
      <StatusLine>{notice}</StatusLine>
      {error && (
        <Alert onRetry={outdated ? change.review : undefined} retryLabel="Refresh and review" disabled={busy}>
          {error}
        </Alert>
      )}
      {open && !busy && (
        <p className="note">
          Retry checks the existing result before attempting the same change. The reviewed details stay fixed.
        </p>
      )}
    </Dialog>
  )
}

const EMPTY_FOLDER =
  'This permanently deletes this empty folder. There is no Undo. A folder containing items cannot be deleted here.'

/** What somebody who renames a file types over: all but its ending. */
function stemLength(name: string, item?: FileItem): number {
  return item?.kind === 'file' ? splitEnding(name)[0].length : name.length
}
