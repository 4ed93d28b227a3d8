import { errorMessage } from '../lib/error-message.ts'
import { retryAfterRateLimit } from './rate-limit.ts'
import { ApiError } from './request.ts'
import { type ActionOf, isSelected, type ReviewedRow, type RunContext, type WriteSteps } from './write-sequentially.ts'

export interface BatchSteps<Row extends ReviewedRow, Answer>
  extends Pick<WriteSteps<Row>, 'fallbackError' | 'isRejection' | 'follow'> {
  /** Told while rows are written. */
  status: string
  /** Most rows in one request. */
  maxRows: number
  /** Whether a row can be written yet, or waits for the outcome of another one. */
  isReady?(row: Row): boolean
  /** Looks whether all is still as it was reviewed, and makes the actions. What it throws ends the run: nothing was sent. */
  prepare(due: Row[]): Promise<ActionOf<Row>[]>
  /** Gives an answer or an error for each action. */
  send(actions: ActionOf<Row>[]): Promise<(Answer | Error)[]>
  /** What the answer tells of a row. */
  applyResponse?(answer: Answer): Partial<Row>
  /** Gives a row that was refused as it is to be tried once more, in the same run. */
  retry?(row: Row, refusal: ApiError): Row | undefined
}

/** Does what `writeInTurn` does for rows that travel together: few requests, and an outcome for each row. */
export async function writeInBatches<Row extends ReviewedRow, Answer extends object>(
  before: Row[],
  steps: BatchSteps<Row, Answer>,
  context: RunContext<Row>,
): Promise<Row[]> {
  const { stop, setStatus, setRows, setProgress } = context
  const { status, follow } = steps
  const total = before.filter(isSelected).length
  const patiently = <T>(work: () => Promise<T>) => retryAfterRateLimit(context, status, work)
  let rows = before
  for (;;) {
    const places = nextPlaces(rows, steps)
    if (stop.aborted || places.length === 0) return rows
    setStatus(status)
    const due = places.map((place) => rows[place]!)
    const isNew = due[0]!.status === 'ready'
    const actions = isNew ? await patiently(() => steps.prepare(due)) : due.map(({ action }) => action as ActionOf<Row>)
    const answers = await patiently(() => steps.send(actions)).catch((error: unknown) => {
      // The user did not wait for the mail server: its words are none to show.
      const failure = error instanceof ApiError ? error : new Error()
      return actions.map(() => failure)
    })
    for (const [index, place] of places.entries()) {
      const row = settled({ ...due[index]!, action: actions[index] }, answers[index]!, steps)
      rows = rows.with(place, row)
      rows = follow?.(rows, row) ?? rows
    }
    setRows(rows)
    setProgress?.({ done: total - rows.filter(isSelected).length, total })
    if (places.some((place) => rows[place]!.status === 'unconfirmed')) return rows
  }
}

/** What was sent before is asked for first, and by itself. */
function nextPlaces<Row extends ReviewedRow>(
  rows: Row[],
  { isReady, maxRows }: Pick<BatchSteps<Row, object>, 'isReady' | 'maxRows'>,
): number[] {
  const chosen = [...rows.keys()].filter((place) => isSelected(rows[place]!))
  const open = chosen.filter((place) => rows[place]!.status === 'unconfirmed')
  const next = open.length > 0 ? open : chosen.filter((place) => isReady?.(rows[place]!) ?? true)
  return next.slice(0, maxRows)
}

function settled<Row extends ReviewedRow, Answer extends object>(
  row: Row,
  answer: Answer | Error,
  { applyResponse, isRejection, retry, fallbackError }: BatchSteps<Row, Answer>,
): Row {
  if (!(answer instanceof Error)) return { ...row, ...applyResponse?.(answer), status: 'done', error: undefined }
  const error = errorMessage(answer, fallbackError)
  if (!(answer instanceof ApiError && isRejection?.(answer, row.status === 'unconfirmed')))
    return { ...row, status: 'unconfirmed', error }
  const refused: Row = { ...row, status: 'blocked', action: undefined, error }
  return retry?.(refused, answer) ?? refused
}
