import { useId, useState } from 'react'
import type { FileAction, FileActionResult, FileItem, FilePage } from '../../../shared/files.ts'
import { OpenWrite } from '../../api/open-write.ts'
import { ApiError } from '../../api/request.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import type { FilePlace, ItemChange } from '../file-dialog.ts'
import { splitEnding } from '../file-names.ts'
import { fileKindLabel, pathText, shownName } from '../file-texts.ts'
import { DestinationPicker } from '../folders/DestinationPicker.tsx'
import { isRefused } from '../refusals.ts'
import { useFiles, useFilesSource } from '../use-files.ts'

const WORDS = {
  'new-folder': { title: 'New folder', verb: 'Save', done: 'Folder ready.' },
  rename: { title: 'Rename item', verb: 'Save', done: 'Name updated.' },
  move: { title: 'Move item', verb: 'Move here', done: 'Item moved.' },
  delete: { title: 'Delete item', verb: 'Delete permanently', done: 'Item removed.' },
}

/** After these the item is looked at again before anything more is tried. */
const OUTDATED = ['FILES_CHANGED', 'FILE_PERMISSION']

/** Makes one change of one item, or a new folder. */
export function FileItemDialog(props: ItemChange & FilePlace & { onClose(): void }) {
  const { kind, accountId, page, onClose } = props
  const files = useFiles()
  const source = useFilesSource()
  const [item, setItem] = useState('item' in props ? props.item : undefined)
  const [name, setName] = useState(kind === 'rename' ? (item?.name ?? '') : '')
  const [destination, setDestination] = useState<FilePage>()
  const [confirmed, setConfirmed] = useState(false)
  const [outdated, setOutdated] = useState(false)
  const [notice, setNotice] = useState('')
  const [write] = useState(() => new OpenWrite<FileAction, FileActionResult>(isRefused))
  const { busy, error, run } = useTask()
  const formId = useId()
  const { title, verb, done } = WORDS[kind]
  /** Sent, and perhaps done: only the same action can find that out. */
  const open = write.request !== undefined
  const locked = busy || open

  const action = (): FileAction => {
    const operationId = randomUuid()
    if (!item) return { kind: 'folder', operationId, name, parentId: page.folder?.id ?? null }
    const { id, revision, parentId } = item
    if (kind === 'delete') return { kind, operationId, id, revision }
    const place = kind === 'move' ? { name: item.name, parentId: destination?.folder?.id ?? null } : { name, parentId }
    return { kind: 'update', operationId, id, revision, ...place }
  }
  const isReady = {
    'new-folder': name.trim() !== '',
    rename: name.trim() !== '' && name !== item?.name,
    move: destination?.mayCreate === true && (destination.folder?.id ?? null) !== item?.parentId,
    delete: confirmed,
  }[kind]

  const submit = () => {
    if (!open && (!isReady || outdated)) return
    setNotice('')
    run(async () => {
      const { unavailable } = await write
        .send(action(), (sent) => source.save(accountId, sent))
        .catch((failure) => {
          setOutdated(failure instanceof ApiError && OUTDATED.includes(failure.code))
          throw failure
        })
      if (kind === 'delete' && item) files.left(item)
      files.changed(unavailable && kind !== 'delete' ? 'This item is no longer available.' : done)
    }, 'This change could not be confirmed.')
  }
  const review = () =>
    run(async (signal) => {
      if (item) setItem(await source.inspect(accountId, item.id, signal))
      setConfirmed(false)
      setOutdated(false)
      setNotice('Current details and permissions reloaded. Review the item and save when ready.')
    }, 'The current item could not load.')

  return (
    <Dialog
      area="YOUR FILES"
      title={title}
      closeLabel="Close file action"
      busy={busy}
      holdsWork={busy}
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
      <Form id={formId} onSubmit={submit}>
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
              value={name}
              onFocus={({ target }) => target.setSelectionRange(0, stemLength(target.value, item))}
              onChange={(event) => setName(event.target.value)}
            />
          </Field>
        )}
        {kind === 'new-folder' && <p className="note">Folder: {pathText(page.breadcrumbs)}</p>}
        {kind === 'move' && item && (
          <DestinationPicker
            accountId={accountId}
            initialParent={item.parentId}
            excluded={[item.id]}
            disabled={locked}
            onChange={setDestination}
          />
        )}
        {kind === 'delete' && item && (
          <>
            <p>{item.kind === 'folder' ? EMPTY_FOLDER : 'This permanently deletes this item. There is no Undo.'}</p>
            <CheckField
              data-autofocus
              label={item.kind === 'folder' ? 'Delete this empty folder' : 'Delete this item'}
              disabled={locked}
              checked={confirmed}
              onChange={(event) => setConfirmed(event.target.checked)}
            />
          </>
        )}
      </Form>
      <StatusLine>{notice}</StatusLine>
      {error && (
        <Alert onRetry={outdated ? review : undefined} retryLabel="Refresh and review" disabled={busy}>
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
