import type { FileAction, FileItem, UploadReceipt } from '../../../shared/files.ts'
import type { FilesSource } from '../../api/files-source.ts'
import { ApiError, isSignInOver } from '../../api/request.ts'
import { type RunTelling, writeInTurn } from '../../api/write-in-turn.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { fileSizeText } from '../file-texts.ts'
import { takenNames } from '../folders/taken-names.ts'
import { isRefused } from '../refusals.ts'
import type { TransferNames, TransferRow } from './transfer-row.ts'

export interface UploadRow extends TransferRow<FileAction> {
  file: File
  /** Its bytes are there: another try, or another name, does not send them again. */
  receipt?: UploadReceipt
}

interface Destination {
  source: FilesSource
  accountId: string
  /** Null for the top. */
  parentId: string | null
  /** The file whose contents the upload takes the place of. */
  replaced?: FileItem
}

/** One row for each chosen file. What is too large for the mail server is never sent. */
export function uploadRows(files: File[], limit: number, name?: string): UploadRow[] {
  return files.map((file) => {
    const row = { id: randomUuid(), name: name ?? file.name, size: file.size, file }
    if (file.size <= limit) return { ...row, status: 'ready' }
    return { ...row, status: 'blocked', error: `This file exceeds the ${fileSizeText(limit)} server limit.` }
  })
}

/** Uploads and saves the files one after another. One that is refused says so at its row, and the others go on. */
export async function uploadFiles(
  { source, accountId, parentId, replaced }: Destination,
  rows: UploadRow[],
  names: TransferNames,
  telling: RunTelling<UploadRow>,
): Promise<void> {
  const { stop, tell } = telling
  const nameOf = ({ id, name }: UploadRow) => names.state[id] ?? name
  tell('Checking the names...')
  const taken = replaced ? new Set<string>() : await takenNames(source, accountId, parentId, rows.map(nameOf), stop)

  const actionOf = (row: UploadRow, { uploadId }: UploadReceipt): FileAction => {
    const action = { operationId: randomUuid(), uploadId, parentId }
    taken.add(nameOf(row).normalize())
    if (!replaced) return { kind: 'upload', ...action, name: nameOf(row) }
    const { id, revision, name } = replaced
    return { kind: 'replace', ...action, id, revision, name }
  }
  await writeInTurn<UploadRow>(
    rows,
    {
      status: (row, { done, total }) => `Uploading ${done} of ${total}: ${nameOf(row)}`,
      async prepare(row, change) {
        const name = nameOf(row)
        if (!name.trim()) throw new Error('Enter a file name before continuing.')
        if (taken.has(name.normalize())) throw new Error('This name is taken here. Choose another name.')
        const upload = { file: row.file, name, parentId, replaced }
        const advance = (sent: number) => change({ phase: 'uploading', sent })
        try {
          const receipt = row.receipt ?? (await source.upload(accountId, upload, stop, advance))
          change({ phase: 'saving', receipt })
          return actionOf(row, receipt)
        } catch (error) {
          change({ phase: undefined, sent: undefined })
          throw error
        }
      },
      async send(_, action, change) {
        try {
          const { unavailable } = await source.save(accountId, action)
          if (unavailable) throw new Error('This saved item is no longer available. Retry to check its status.')
        } catch (error) {
          if (error instanceof ApiError && error.code === 'FILE_UPLOAD_EXPIRED') change({ receipt: undefined })
          throw error
        }
      },
      otherwise: 'This upload could not be confirmed.',
      settles: isRefused,
      refused: 'ready',
      endsRun: (error, { status }) => status === 'open' || isSignInOver(error) || isOffline(error),
    },
    telling,
  )
  tell('')
}

/** The next file would fare no better. */
function isOffline(error: unknown): boolean {
  return error instanceof ApiError && error.status >= 500
}
