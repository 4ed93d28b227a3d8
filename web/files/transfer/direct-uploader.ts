/*
 * Uploads whole files and leaves saving as a separate step. The returned function sends one row's
 * contents, then gives back another function that saves them.
 */
import type { FileAction, UploadReceipt } from '../../../shared/files/files.ts'
import type { FileUpload } from '../../api/files-source.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { findExistingNames } from '../folders/find-existing-names.ts'
import type { SendContents, UploadRow, UploadRun } from './upload-files.ts'

/** Sends each file with one request, if the server can't store parts. An interrupted upload has to start again. */
export async function directUploader(run: UploadRun, rows: UploadRow[]): Promise<SendContents> {
  const { source, accountId, stop, nameOf } = run
  // The first row stands for all: the rows must share one parent folder, and replacements skip the
  // name lookup.
  const [first] = rows
  const existingNames =
    !first || first.replaced
      ? new Set<string>()
      : await findExistingNames(source, accountId, first.parentId, rows.map(nameOf), stop)

  const createAction = (row: UploadRow, uploadId: string): FileAction => {
    const { parentId, replaced } = row
    const action = { operationId: randomUuid(), uploadId, parentId }
    return replaced
      ? { kind: 'replace', ...action, ...replaced }
      : { kind: 'upload', ...action, name: nameOf(row).normalize() }
  }
  return async (row, change) => {
    const { parentId, replaced } = row
    const name = nameOf(row)
    if (existingNames.has(name.normalize()))
      throw new Error('An item with this name already exists here. Choose another name.')
    const { uploadId } = await sendFile(run, row, { name, parentId, replaced }, change)
    // The action is built once, so calling the returned function again repeats the same operation
    // id.
    const action = createAction(row, uploadId)
    // A later row with the same name is now refused before its contents are sent. Normalizing
    // makes composed and decomposed accents equal.
    existingNames.add(nameOf(row).normalize())
    return (source) => source.save(accountId, action)
  }
}

/** Sends a file, unless that was already done. */
export async function sendFile(
  { source, accountId, stop }: Pick<UploadRun, 'source' | 'accountId' | 'stop'>,
  { file, receipt }: Pick<UploadRow, 'file' | 'receipt'>,
  destination: Omit<FileUpload, 'file'>,
  change: (changes: Pick<UploadRow, 'phase' | 'sent' | 'receipt'>) => void,
): Promise<UploadReceipt> {
  const reportProgress = (sent: number) => change({ phase: 'uploading', sent })
  try {
    // A receipt from an earlier attempt replaces the transfer, so a failed save doesn't send the
    // file again.
    const uploaded = receipt ?? (await source.upload(accountId, { file: file!, ...destination }, stop, reportProgress))
    change({ phase: 'saving', receipt: uploaded })
    return uploaded
  } catch (error) {
    change({ sent: undefined })
    throw error
  }
}
