import type { ContactImportAction } from '../../../shared/contacts/contact-files.ts'
import { endOfLimit } from '../../api/after-limit.ts'
import { ApiError, isSignInOver } from '../../api/request.ts'
import { isChosen, type RunTelling, type WriteSteps, writeInTurn } from '../../api/write-in-turn.ts'
import { pause } from '../../lib/clock.ts'
import { counted } from '../../lib/counted.ts'
import type { Progress } from '../../lib/task.ts'
import type { ContactFileReader, ImportRow, Transfer } from './contact-file-reader.ts'

type Telling = RunTelling<ImportRow>

/** So many are looked at before anything is written: most address books are no larger. */
const FIRST = 1000

/** Milliseconds. When the mail server reads no more for an hour, what has been read can be imported meanwhile. */
const SHORT_PAUSE = 120_000
/** Milliseconds until each further try while the mail server is out of reach: an import can take a night. */
const PAUSES = [5000, 30_000, 300_000]

/** Looks at the first contacts of a file; nothing is written. */
export async function previewContacts(file: ContactFileReader, telling: Telling): Promise<void> {
  let rows: ImportRow[] = []
  while (file.left > 0 && rows.length < FIRST) {
    const longestPause = rows.length > 0 ? SHORT_PAUSE : undefined
    const portion = await file.next({ ...telling, longestPause }).catch((error) => {
      if (rows.length > 0 && endOfLimit(error) !== undefined) return undefined
      throw error
    })
    if (!portion) break
    rows = [...rows, ...portion]
    telling.show(rows)
  }
  const reviewed = file.left > 0 ? `${rows.length} of ${file.count} contacts` : counted(rows.length, 'contact')
  telling.tell(`${reviewed} reviewed. Nothing has been imported yet.`)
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
  telling: Telling,
): Promise<void> {
  const { stop, tell, show } = telling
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
    otherwise: 'Import could not be confirmed. Retry this entry.',
    endsRun: (error) => {
      isOver = isSignInOver(error)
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
  const write = async (portion: ImportRow[], showPortion = show) => {
    const advance = (progress: Progress) => telling.advance?.(overall(progress))
    const written = await writeInTurn(portion, steps, { ...telling, show: showPortion, advance })
    earlier += portion.filter(isChosen).length
    return written
  }
  let rows = await write(before)
  while (file.left > 0 && !stop.aborted && !isOver) {
    const portion = await nextContacts(file, telling).catch((error) => {
      if (stop.aborted) return []
      throw error
    })
    const done = rows
    const showAll = (now: ImportRow[]) => show([...done, ...now])
    showAll(portion)
    rows = [...done, ...(await write(portion, showAll))]
  }
  const count = (status: ImportRow['status']) => rows.filter((row) => row.status === status).length
  const failed = count('open') ? `, ${count('open')} need attention` : ''
  const unread = rows.filter(({ status, error }) => status === 'blocked' && error).length
  const refused = unread ? `, ${unread} could not be read` : ''
  const left = file.left > 0 || rows.some((row) => isChosen(row) && row.status === 'ready')
  tell(`${count('done')} imported${failed}${refused}.${left ? ' Stopped. Remaining contacts are still selected.' : ''}`)
}

async function nextContacts(file: ContactFileReader, telling: Telling): Promise<ImportRow[]> {
  for (const time of PAUSES) {
    try {
      return await file.next(telling)
    } catch (error) {
      // Also when so many others use Tavro that it has no place for a file.
      if (!(error instanceof ApiError && (error.status === 429 || error.status >= 500))) throw error
      telling.tell(error.message)
      await pause(telling.clock, time, telling.stop)
    }
  }
  return file.next(telling)
}
