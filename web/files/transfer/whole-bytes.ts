import type { FileAction, UploadReceipt } from '../../../shared/files/files.ts'
import type { FileUpload } from '../../api/files-source.ts'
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
    const { parentId, replaced } = row
    const name = nameOf(row)
    if (taken.has(name.normalize())) throw new Error('This name is taken here. Choose another name.')
    const { uploadId } = await sendWhole(run, row, { name, parentId, replaced }, change)
    const action = actionOf(row, uploadId)
    taken.add(nameOf(row).normalize())
    return (source) => source.save(accountId, action)
  }
}

/** Sends a file, unless its bytes are there already. */
export async function sendWhole(
  { source, accountId, stop }: Pick<UploadRun, 'source' | 'accountId' | 'stop'>,
  { file, receipt }: Pick<UploadRow, 'file' | 'receipt'>,
  place: Omit<FileUpload, 'file'>,
  change: (changes: Pick<UploadRow, 'phase' | 'sent' | 'receipt'>) => void,
): Promise<UploadReceipt> {
  const advance = (sent: number) => change({ phase: 'uploading', sent })
  try {
    const sent = receipt ?? (await source.upload(accountId, { file: file!, ...place }, stop, advance))
    change({ phase: 'saving', receipt: sent })
    return sent
  } catch (error) {
    change({ sent: undefined })
    throw error
  }
}
