import type { ContactImportAction } from '../../../shared/contacts/contact-files.ts'
import { rateLimitEnd } from '../../api/rate-limit.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { isSelected, type RunContext, type WriteSteps, writeSequentially } from '../../api/write-sequentially.ts'
import { pause } from '../../lib/clock.ts'
import { pluralize } from '../../lib/pluralize.ts'
import type { Progress } from '../../lib/task.ts'
import type { ContactFileReader, ImportRow, Transfer } from './contact-file-reader.ts'

type Context = RunContext<ImportRow>

/** The number of contacts that are previewed before the import. Most address books are smaller. */
const MAX_PREVIEWED = 1000

/** If the mail server requires a longer pause, the contacts that were already read can be imported in the meantime. */
const MAX_PREVIEW_PAUSE_MS = 120_000
/**
 * The delays between attempts while the mail server is unavailable. An import can take hours, so it shouldn't fail
 * immediately.
 */
const RETRY_DELAYS_MS = [5000, 30_000, 300_000]

/** Previews the first contacts of a file. */
export async function previewContacts(file: ContactFileReader, context: Context): Promise<void> {
  let rows: ImportRow[] = []
  while (file.remaining > 0 && rows.length < MAX_PREVIEWED) {
    const maxPauseMs = rows.length > 0 ? MAX_PREVIEW_PAUSE_MS : undefined
    const chunk = await file.next({ ...context, maxPauseMs }).catch((error) => {
      if (rows.length > 0 && rateLimitEnd(error) !== undefined) return undefined
      throw error
    })
    if (!chunk) break
    rows = [...rows, ...chunk]
    context.setRows(rows)
  }
  const countText = file.remaining > 0 ? `${rows.length} of ${file.count} contacts` : pluralize(rows.length, 'contact')
  context.setStatus(`${countText} reviewed. Nothing has been imported yet.`)
}

/**
 * Imports the selected contacts one by one, then all new ones in the rest of the file. Each has an operation id, by
 * which the server recognizes repeated requests.
 */
export async function importContacts(
  transfer: Transfer,
  accountId: string,
  bookId: string,
  file: ContactFileReader,
  initialRows: ImportRow[],
  context: Context,
): Promise<void> {
  const { stop, setStatus, setRows } = context
  let isSignedOut = false
  let previousCount = 0
  /** The progress of the whole file, which is read in chunks. */
  const toTotalProgress = ({ done, total }: Progress) => ({
    done: previousCount + done,
    total: previousCount + total + file.remaining,
  })
  const steps: WriteSteps<ImportRow> = {
    status({ item }, progress) {
      const { done, total } = toTotalProgress(progress)
      return `Importing ${done} of ${total}: ${item!.name}`
    },
    async send({ item, card, content }, _, change) {
      const { operationId, existing } = item!
      const cardToSend = card ? JSON.parse(await card.text()) : await convertVcard(await content!.text())
      const target = existing ? { mode: 'replace' as const, existing } : { mode: 'create' as const }
      const action: ContactImportAction = { card: cardToSend, operationId, bookId, ...target }
      const { leftOut } = await transfer.import(accountId, action)
      change({ leftOut, card: undefined, content: undefined })
    },
    fallbackError: 'Import could not be confirmed. Retry this entry.',
    stopsRun: (error) => {
      isSignedOut = isSessionExpired(error)
      return isSignedOut
    },
  }
  /** vCards of existing contacts are only converted if the user wants to replace these contacts. */
  const convertVcard = async (content: string) => {
    const { items } = await transfer.preview(accountId, bookId, [{ content, replaces: true }])
    const [item] = items
    if (!item || item.error !== undefined || !item.card) throw new Error(item?.error)
    return item.card
  }
  const importChunk = async (chunk: ImportRow[], setChunkRows = setRows) => {
    const setProgress = (progress: Progress) => context.setProgress?.(toTotalProgress(progress))
    const importedRows = await writeSequentially(chunk, steps, { ...context, setRows: setChunkRows, setProgress })
    previousCount += chunk.filter(isSelected).length
    return importedRows
  }
  let rows = await importChunk(initialRows)
  while (file.remaining > 0 && !stop.aborted && !isSignedOut) {
    const chunk = await readNextContacts(file, context).catch((error) => {
      if (stop.aborted) return []
      throw error
    })
    const previousRows = rows
    const setAllRows = (chunkRows: ImportRow[]) => setRows([...previousRows, ...chunkRows])
    setAllRows(chunk)
    rows = [...previousRows, ...(await importChunk(chunk, setAllRows))]
  }
  const count = (status: ImportRow['status']) => rows.filter((row) => row.status === status).length
  const failedText = count('unconfirmed') ? `, ${count('unconfirmed')} need attention` : ''
  const unreadableCount = rows.filter(({ status, error }) => status === 'blocked' && error).length
  const unreadableText = unreadableCount ? `, ${unreadableCount} could not be read` : ''
  const hasRemaining = file.remaining > 0 || rows.some((row) => isSelected(row) && row.status === 'ready')
  setStatus(
    `${count('done')} imported${failedText}${unreadableText}.${hasRemaining ? ' Stopped. Remaining contacts are still selected.' : ''}`,
  )
}

async function readNextContacts(file: ContactFileReader, context: Context): Promise<ImportRow[]> {
  for (const delay of RETRY_DELAYS_MS) {
    try {
      return await file.next(context)
    } catch (error) {
      // Tavro itself responds with these codes as well if too many users upload files.
      if (!(error instanceof ApiError && (error.status === 429 || error.status >= 500))) throw error
      context.setStatus(error.message)
      await pause(context.clock, delay, context.stop)
    }
  }
  return file.next(context)
}
