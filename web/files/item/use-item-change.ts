import { useState } from 'react'
import type { FileAction, FileActionResult, FilePage } from '../../../shared/files/files.ts'
import { UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { ApiError } from '../../api/request.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { useTask } from '../../ui/use-task.ts'
import type { FilePlace, ItemChange } from '../file-dialog.ts'
import { isRefused } from '../refusals.ts'
import { useFiles, useFilesSource } from '../use-files.ts'

/** After these the item is looked at again before anything more is tried. */
const OUTDATED = ['FILES_CHANGED', 'FILE_PERMISSION']

/** What a dialog holds while it changes an item or makes a folder; `done` is said once that is confirmed. */
export function useItemChange(props: ItemChange & FilePlace, done: string) {
  const { kind, accountId, page } = props
  const files = useFiles()
  const source = useFilesSource()
  const [item, setItem] = useState('item' in props ? props.item : undefined)
  const [name, setName] = useState(kind === 'rename' ? (item?.name ?? '') : '')
  const [destination, setDestination] = useState<FilePage>()
  const [confirmed, setConfirmed] = useState(false)
  const [outdated, setOutdated] = useState(false)
  const [notice, setNotice] = useState('')
  const [write] = useState(() => new UnconfirmedWrite<FileAction, FileActionResult>(isRefused))
  const { busy, error, run } = useTask()
  /** Sent, and perhaps done: only the same action can find that out. */
  const open = write.request !== undefined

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

  return {
    ...{ item, name, setName, setDestination, confirmed, setConfirmed },
    ...{ isReady, open, outdated, notice, busy, error, submit, review },
  }
}
