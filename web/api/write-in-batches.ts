import { errorMessage } from '../lib/error-message.ts'
import { retryAfterRateLimit } from './rate-limit.ts'
import { ApiError } from './request.ts'
import { type ActionOf, isSelected, type ReviewedRow, type RunContext, type WriteSteps } from './write-sequentially.ts'

export interface BatchSteps<Row extends ReviewedRow, Result>
  extends Pick<WriteSteps<Row>, 'fallbackError' | 'isRejection' | 'updateOthers'> {
  /** The status text while rows are written. */
  status: string
  /** The maximum number of rows per request. */
  maxRows: number
  /** Whether a row can be written now. Otherwise it waits for the outcome of another one. */
  isReady?(row: Row): boolean
  /**
   * Checks whether anything has changed since the review, and creates the actions. If it throws, the run ends and
   * nothing is sent.
   */
  prepare(rows: Row[]): Promise<ActionOf<Row>[]>
  /** Returns a result or an error for each action. */
  send(actions: ActionOf<Row>[]): Promise<(Result | Error)[]>
  /** Returns the changes of a row after its action has succeeded. */
  applyResult?(result: Result): Partial<Row>
  /** Returns a rejected row if it should be tried again in the same run. */
  retry?(row: Row, error: ApiError): Row | undefined
}

/** Like `writeSequentially`, but sends several rows per request. Each row has its own outcome. */
export async function writeInBatches<Row extends ReviewedRow, Result extends object>(
  initialRows: Row[],
  steps: BatchSteps<Row, Result>,
  context: RunContext<Row>,
): Promise<Row[]> {
  const { stop, setStatus, setRows, setProgress } = context
  const { status, updateOthers } = steps
  const total = initialRows.filter(isSelected).length
  const withRetries = <T>(work: () => Promise<T>) => retryAfterRateLimit(context, status, work)
  let rows = initialRows
  for (;;) {
    const positions = nextPositions(rows, steps)
    if (stop.aborted || positions.length === 0) return rows
    setStatus(status)
    const batch = positions.map((position) => rows[position]!)
    const isNew = batch[0]!.status === 'ready'
    const actions = isNew
      ? await withRetries(() => steps.prepare(batch))
      : batch.map(({ action }) => action as ActionOf<Row>)
    const results = await withRetries(() => steps.send(actions)).catch((error: unknown) => {
      // Other errors have no message for users: the run was stopped while it waited for the mail server.
      const apiError = error instanceof ApiError ? error : new Error()
      return actions.map(() => apiError)
    })
    for (const [index, position] of positions.entries()) {
      const row = applyOutcome({ ...batch[index]!, action: actions[index] }, results[index]!, steps)
      rows = rows.with(position, row)
      rows = updateOthers?.(rows, row) ?? rows
    }
    setRows(rows)
    setProgress?.({ done: total - rows.filter(isSelected).length, total })
    if (positions.some((position) => rows[position]!.status === 'unconfirmed')) return rows
  }
}

/** Unconfirmed rows come first, in a request of their own. */
function nextPositions<Row extends ReviewedRow>(
  rows: Row[],
  { isReady, maxRows }: Pick<BatchSteps<Row, object>, 'isReady' | 'maxRows'>,
): number[] {
  const selected = [...rows.keys()].filter((position) => isSelected(rows[position]!))
  const unconfirmed = selected.filter((position) => rows[position]!.status === 'unconfirmed')
  const next = unconfirmed.length > 0 ? unconfirmed : selected.filter((position) => isReady?.(rows[position]!) ?? true)
  return next.slice(0, maxRows)
}

function applyOutcome<Row extends ReviewedRow, Result extends object>(
  row: Row,
  result: Result | Error,
  { applyResult, isRejection, retry, fallbackError }: BatchSteps<Row, Result>,
): Row {
  if (!(result instanceof Error)) return { ...row, ...applyResult?.(result), status: 'done', error: undefined }
  const error = errorMessage(result, fallbackError)
  if (!(result instanceof ApiError && isRejection?.(result, row.status === 'unconfirmed')))
    return { ...row, status: 'unconfirmed', error }
  const rejected: Row = { ...row, status: 'blocked', action: undefined, error }
  return retry?.(rejected, result) ?? rejected
}
