import type { ContactImportAction } from '../../../shared/contacts/contact-files.ts'
import { rateLimitEnd } from '../../api/rate-limit.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import { isSelected, type RunContext, type WriteSteps, writeSequentially } from '../../api/write-sequentially.ts'
import { pause } from '../../lib/clock.ts'
import { pluralize } from '../../lib/pluralize.ts'
import type { Progress } from '../../lib/task.ts'
import type { ContactFileReader, ImportRow, Transfer } from './contact-file-reader.ts'

type Context = RunContext<ImportRow>

/** So many are looked at before anything is written: most address books are no larger. */
const FIRST = 1000

/** Milliseconds. When the mail server reads no more for an hour, what has been read can be imported meanwhile. */
const SHORT_PAUSE = 120_000
/** Milliseconds until each further try while the mail server is out of reach: an import can take a night. */
const PAUSES = [5000, 30_000, 300_000]

/** Looks at the first contacts of a file; nothing is written. */
export async function previewContacts(file: ContactFileReader, context: Context): Promise<void> {
  let rows: ImportRow[] = []
  while (file.left > 0 && rows.length < FIRST) {
    const maxPauseMs = rows.length > 0 ? SHORT_PAUSE : undefined
    const portion = await file.next({ ...context, maxPauseMs }).catch((error) => {
      if (rows.length > 0 && rateLimitEnd(error) !== undefined) return undefined
      throw error
    })
    if (!portion) break
    rows = [...rows, ...portion]
    context.setRows(rows)
  }
  const reviewed = file.left > 0 ? `${rows.length} of ${file.count} contacts` : pluralize(rows.length, 'contact')
  context.setStatus(`${reviewed} reviewed. Nothing has been imported yet.`)
}

/**
 * Writes the selected contacts one by one, and then the new ones of the rest of the file. The server knows by its
 * operation whether one is there already whose answer was lost.
 */
export async function importContacts(
  transfer: Transfer,
  accountId: string,
  bookId: string,
  file: ContactFileReader,
  before: ImportRow[],
  context: Context,
): Promise<void> {
  const { stop, setStatus, setRows } = context
  let isOver = false
  let earlier = 0
  /** Counted over the whole file, whose rest comes in portions. */
  const overall = ({ done, total }: Progress) => ({ done: earlier + done, total: earlier + total + file.left })
  const steps: WriteSteps<ImportRow> = {
    status({ item }, progress) {
      const { done, total } = overall(progress)
      return `Importing ${done} of ${total}: ${item!.name}`
    },
    async send({ item, card, content }, _, change) {
      const { operationId, existing } = item!
      const sent = card ? JSON.parse(await card.text()) : await readCard(await content!.text())
      const found = existing ? { mode: 'replace' as const, existing } : { mode: 'create' as const }
      const action: ContactImportAction = { card: sent, operationId, bookId, ...found }
      const { leftOut } = await transfer.import(accountId, action)
      change({ leftOut, card: undefined, content: undefined })
    },
    fallbackError: 'Import could not be confirmed. Retry this entry.',
    stopsRun: (error) => {
      isOver = isSessionExpired(error)
      return isOver
    },
  }
  /** A vCard that replaces a contact is read only now. */
  const readCard = async (content: string) => {
    const { items } = await transfer.preview(accountId, bookId, [{ content, replaces: true }])
    const [item] = items
    if (!item || item.error !== undefined || !item.card) throw new Error(item?.error)
    return item.card
  }
  const write = async (portion: ImportRow[], showPortion = setRows) => {
    const setProgress = (progress: Progress) => context.setProgress?.(overall(progress))
    const written = await writeSequentially(portion, steps, { ...context, setRows: showPortion, setProgress })
    earlier += portion.filter(isSelected).length
    return written
  }
  let rows = await write(before)
  while (file.left > 0 && !stop.aborted && !isOver) {
    const portion = await nextContacts(file, context).catch((error) => {
      if (stop.aborted) return []
      throw error
    })
    const done = rows
    const showAll = (now: ImportRow[]) => setRows([...done, ...now])
    showAll(portion)
    rows = [...done, ...(await write(portion, showAll))]
  }
  const count = (status: ImportRow['status']) => rows.filter((row) => row.status === status).length
  const failed = count('unconfirmed') ? `, ${count('unconfirmed')} need attention` : ''
  const unread = rows.filter(({ status, error }) => status === 'blocked' && error).length
  const refused = unread ? `, ${unread} could not be read` : ''
  const left = file.left > 0 || rows.some((row) => isSelected(row) && row.status === 'ready')
  setStatus(
    `${count('done')} imported${failed}${refused}.${left ? ' Stopped. Remaining contacts are still selected.' : ''}`,
  )
}

async function nextContacts(file: ContactFileReader, context: Context): Promise<ImportRow[]> {
  for (const time of PAUSES) {
    try {
      return await file.next(context)
    } catch (error) {
      // Also when so many others use Tavro that it has no place for a file.
      if (!(error instanceof ApiError && (error.status === 429 || error.status >= 500))) throw error
      context.setStatus(error.message)
      await pause(context.clock, time, context.stop)
    }
  }
  return file.next(context)
}
