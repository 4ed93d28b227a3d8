/*
 * Draws a single dialog for four actions, with `kind` choosing the texts and the fields. All
 * state, checks and requests come from useItemChange, and this component only passes input to it
 * and shows what it returns. A change that was sent but not confirmed locks the fields and turns
 * the submit button into a retry. An outdated item blocks the submit button until the user has
 * reloaded it through the alert.
 */
import { useId } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { DialogContext, ItemChange } from '../file-dialog.ts'
import { splitExtension } from '../file-names.ts'
import { displayName, fileKindLabel, moveNotice, pathText } from '../file-texts.ts'
import { DestinationPicker } from '../folders/DestinationPicker.tsx'
import { useItemChange } from './use-item-change.ts'

/**
 * The keys are the values of `kind`, which also select the readiness check in useItemChange. A new
 * kind needs an entry in both places.
 */
const LABELS = {
  'new-folder': { title: 'New folder', submitLabel: 'Save', successNotice: 'Folder ready.' },
  rename: { title: 'Rename item', submitLabel: 'Save', successNotice: 'Name updated.' },
  move: { title: 'Move item', submitLabel: 'Move here', successNotice: 'Item moved.' },
  delete: { title: 'Delete item', submitLabel: 'Delete permanently', successNotice: 'Item removed.' },
}

/** Creates a folder, or renames, moves or deletes an item. */
export function FileItemDialog(props: ItemChange & DialogContext & { onClose(): void }) {
  // The props also stay together in one object, because useItemChange tests whether that object
  // has an `item`.
  const { kind, accountId, page, onClose } = props
  const { title, submitLabel, successNotice } = LABELS[kind]
  const change = useItemChange(props, successNotice)
  // The errors that set `outdated` are rejections, so they leave nothing to retry. If the dialog
  // is busy while `outdated` is set, it is reloading the item, and the button says "Loading..."
  // instead of "Saving...".
  const { item, isReady, isUnconfirmed, outdated, notice, busy, error } = change
  // The fields stay locked after an unconfirmed change, because a retry repeats the request that
  // was already sent. Edits made now would not be part of it.
  const disabled = busy || isUnconfirmed
  // The submit button is in the footer, outside the form. This id connects the two, and without it
  // the button would submit nothing.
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
            disabled={busy || (!isUnconfirmed && (!isReady || outdated))}
          >
            {busy ? (outdated ? 'Loading...' : 'Saving...') : isUnconfirmed ? 'Retry same action' : submitLabel}
          </button>
        </>
      }
    >
      <Form id={formId} onSubmit={change.submit}>
        {item && (
          <p>
            <strong dir="auto">{displayName(item)}</strong> <small className="note">{fileKindLabel(item)}</small>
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
              disabled={disabled}
              value={change.typedName}
              onFocus={({ target }) => target.setSelectionRange(0, selectionLength(target.value, item))}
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
              disabled={disabled}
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
              disabled={disabled}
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
      {isUnconfirmed && !busy && (
        <p className="note">
          Retry checks the existing result before attempting the same change. The reviewed details stay fixed.
        </p>
      )}
    </Dialog>
  )
}

/**
 * This is read when the dialog renders, after the whole module has loaded, so it can be declared
 * below the component.
 */
const EMPTY_FOLDER =
  'This permanently deletes this empty folder. There is no Undo. A folder containing items cannot be deleted here.'

/** How much of the name is selected for renaming: all except the extension. */
function selectionLength(name: string, item?: FileItem): number {
  // If a file name splits into "report" and ".pdf", the first 6 characters are selected, and
  // typing replaces just those. A folder name is selected in full, even if it contains a dot, and
  // so is the text for a new folder, which has no item.
  return item?.kind === 'file' ? splitExtension(name)[0].length : name.length
}
