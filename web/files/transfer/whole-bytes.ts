import type { FileAction } from '../../../shared/files.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { takenNames } from '../folders/taken-names.ts'
import type { BringBytes, UploadRow, UploadRun } from './upload-run.ts'

/** Sends each file in one piece, for servers that keep nothing: what breaks off begins anew. */
export async function wholeBytes(run: UploadRun, rows: UploadRow[]): Promise<BringBytes> {
  const { source, accountId, stop, nameOf } = run
  const [first] = rows
  const taken =
    !first || first.replaced
      ? new Set<string>()
      : await takenNames(source, accountId, first.parentId, rows.map(nameOf), stop)

  const actionOf = (row: UploadRow, uploadId: string): FileAction => {
    const { parentId, replaced } = row
    const action = { operationId: randomUuid(), uploadId, parentId }
    return replaced
      ? { kind: 'replace', ...action, ...replaced }
      : { kind: 'upload', ...action, name: nameOf(row).normalize() }
  }
  return async (row, change) => {
    const { file, parentId, replaced } = row
    const name = nameOf(row)
    if (taken.has(name.normalize())) throw new Error('This name is taken here. Choose another name.')
    const upload = { file: file!, name, parentId, replaced }
    const receipt =
      row.receipt ??
      (await source
        .upload(accountId, upload, stop, (sent) => change({ phase: 'uploading', sent }))
        .catch((error: unknown) => {
          change({ sent: undefined })
          throw error
        }))
    change({ phase: 'saving', receipt })
    const action = actionOf(row, receipt.uploadId)
    taken.add(nameOf(row).normalize())
    return (source) => source.save(accountId, action)
  }
}
