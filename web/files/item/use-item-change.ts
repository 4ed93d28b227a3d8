/*
 * Holds what the user enters in an item dialog and turns it into one file action. Submitting
 * passes the action to an UnconfirmedWrite, which keeps a request whose outcome is unknown so that
 * it can be repeated. If the server reports that the item or its permissions changed, submitting
 * is blocked until `review` has loaded the item again. A confirmed change closes with a notice.
 */
import { useState } from 'react'
import type { FileAction, FileActionResult, FilePage } from '../../../shared/files/files.ts'
import { ApiError } from '../../api/request.ts'
import { UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { useTask } from '../../ui/use-task.ts'
import type { DialogContext, ItemChange } from '../file-dialog.ts'
import { isFileRejection } from '../is-file-rejection.ts'
import { useFiles, useFilesSource } from '../use-files.ts'

/** After these errors, the user has to review the item before trying again. */
const OUTDATED = ['FILES_CHANGED', 'FILE_PERMISSION']

/**
 * The state of a dialog that changes an item or creates a folder. Shows `successNotice` once the change is confirmed.
 */
export function useItemChange(props: ItemChange & DialogContext, successNotice: string) {
  const { kind, accountId, page } = props
  const files = useFiles()
  const source = useFilesSource()
  // The item is copied into state so that `review` can replace it with a newer one. A new folder
  // has none.
  const [item, setItem] = useState('item' in props ? props.item : undefined)
  const [typedName, setName] = useState(kind === 'rename' ? (item?.name ?? '') : '')
  // Phones add a space after a suggested word, which nobody sees.
  const name = typedName.trimEnd()
  const [destination, setDestination] = useState<FilePage>()
  const [confirmed, setConfirmed] = useState(false)
  const [outdated, setOutdated] = useState(false)
  const [notice, setNotice] = useState('')
  // The initializer creates one write for the life of the dialog. Another one on a later render
  // would have forgotten the request that was sent.
  const [write] = useState(() => new UnconfirmedWrite<FileAction, FileActionResult>(isFileRejection))
  const { busy, error, run } = useTask()
  /** The change was sent, and may have succeeded. Only the same request can find that out. */
  const isUnconfirmed = write.request !== undefined

  // An update carries both name and parent, so a rename repeats the old parent and a move repeats
  // the old name. A null parent is the top level.
  const action = (): FileAction => {
    const operationId = randomUuid()
    if (!item) return { kind: 'folder', operationId, name, parentId: page.folder?.id ?? null }
    const { id, revision, parentId } = item
    if (kind === 'delete') return { kind, operationId, id, revision }
    const destinationFields =
      kind === 'move' ? { name: item.name, parentId: destination?.folder?.id ?? null } : { name, parentId }
    return { kind: 'update', operationId, id, revision, ...destinationFields }
  }
  // All four checks are computed and `kind` picks one. Moving an item from the top level to the
  // top level compares null with null, so it is not ready.
  const isReady = {
    'new-folder': name !== '',
    rename: name !== '' && name !== item?.name,
    move: destination?.mayCreate === true && (destination.folder?.id ?? null) !== item?.parentId,
    delete: confirmed,
  }[kind]

  const submit = () => {
    // An unconfirmed change skips these checks, since it passed them before it was first sent.
    if (!isUnconfirmed && (!isReady || outdated)) return
    setNotice('')
    run(async () => {
      const { unavailable } = await write
        .send(action(), (request) => source.save(accountId, request))
        .catch((failure) => {
          // Any other failure clears the flag. The error is thrown again so that the steps for
          // success below are skipped.
          setOutdated(failure instanceof ApiError && OUTDATED.includes(failure.code))
          throw failure
        })
      if (kind === 'delete' && item) files.leaveRemoved(item)
      // For a deletion, an item that is no longer there is the wanted result, so the normal notice
      // is shown.
      files.finishDialog(unavailable && kind !== 'delete' ? 'This item is no longer available.' : successNotice)
    }, 'This change could not be confirmed.')
  }
  const review = () =>
    run(async (signal) => {
      // The typed name is kept, but a deletion has to be confirmed again for the reloaded item.
      if (item) setItem(await source.inspect(accountId, item.id, signal))
      setConfirmed(false)
      setOutdated(false)
      setNotice('Current details and permissions reloaded. Review the item and save when ready.')
    }, 'The current item could not load.')

  return {
    ...{ item, typedName, setName, setDestination, confirmed, setConfirmed },
    ...{ isReady, isUnconfirmed, outdated, notice, busy, error, submit, review },
  }
}
