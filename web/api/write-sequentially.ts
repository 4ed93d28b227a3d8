import { errorMessage } from '../lib/error-message.ts'
import type { Progress } from '../lib/task.ts'
import { type RetryContext, retryAfterRateLimit } from './rate-limit.ts'
import { ApiError } from './request.ts'
import type { IsRejection } from './unconfirmed-write.ts'

/** An item of a list that the user reviews first and then confirms to write. */
export interface ReviewedRow<Action = unknown> {
  /**
   * "blocked" rows are never written. "unconfirmed" rows have been sent, but it is unknown whether they were written.
   */
  status: 'ready' | 'blocked' | 'unconfirmed' | 'done'
  /** Whether the user has selected the row. Rows are selected unless this is false. */
  selected?: boolean
  /** Why the row is blocked, unconfirmed or not written yet. */
  error?: string
  /** What is sent for the row. While it is unconfirmed, the same action is sent again. Several rows can share one. */
  action?: Action
}

/** Updates the dialog of a review or a run. */
export interface RunContext<Row> extends RetryContext {
  setRows(rows: Row[]): void
  setProgress?(progress: Progress): void
}

export type ActionOf<Row extends ReviewedRow> = NonNullable<Row['action']>

export interface WriteSteps<Row extends ReviewedRow> {
  /** The status text while the row is processed. */
  status(row: Row, progress: Progress): string
  /**
   * Creates the action of a row if the review didn't. It can first check whether anything has changed since the review.
   * `update` changes the row meanwhile, for example to show the progress or to keep the receipt of an upload for the
   * next attempt.
   */
  prepare?(row: Row, update: (changes: Partial<Row>) => void): Promise<ActionOf<Row>>
  send(row: Row, action: ActionOf<Row>, update: (changes: Partial<Row>) => void): Promise<unknown>
  /** Shown for errors without a message. */
  fallbackError: string
  /** Whether an error proves that nothing was written. Without it, no error does. */
  isRejection?: IsRejection
  /**
   * The status of rejected rows and of rows that could not be prepared. "ready" rows are prepared again in the next
   * run.
   */
  rejectedStatus?: 'blocked' | 'ready'
  /** Whether the run stops after an error. `row` has the resulting status. */
  stopsRun(error: unknown, row: Row): boolean
  /** Updates other rows that depend on the outcome of this one. */
  updateOthers?(rows: Row[], writtenRow: Row): Row[]
}

export function isPending({ status }: ReviewedRow): boolean {
  return status === 'ready' || status === 'unconfirmed'
}

/** Whether the next run writes this row. */
export function isSelected(row: ReviewedRow): boolean {
  return isPending(row) && row.selected !== false
}

/** Writes the selected rows one after another until it is stopped. Returns all rows in their new state. */
export async function writeSequentially<Row extends ReviewedRow>(
  initialRows: Row[],
  steps: WriteSteps<Row>,
  context: RunContext<Row>,
): Promise<Row[]> {
  const { stop, setStatus, setRows, setProgress } = context
  let rows = initialRows
  const selected = [...initialRows.keys()].filter((position) => isSelected(initialRows[position]!))
  for (const [index, position] of selected.entries()) {
    const row = rows[position]!
    if (stop.aborted) break
    // The outcome of another row has already changed this one.
    if (row !== initialRows[position]) continue
    const progress = { done: index + 1, total: selected.length }
    const status = steps.status(row, progress)
    setStatus(status)
    const result = await writeRow(row, steps, { ...context, status }, (current) => {
      rows = rows.with(position, current)
      setRows(rows)
    })
    if (!result) break
    rows = rows.with(position, result.row)
    rows = steps.updateOthers?.(rows, result.row) ?? rows
    setRows(rows)
    setProgress?.(progress)
    if (result.stopsRun) break
  }
  return rows
}

/** Returns the row after one attempt, or undefined if it was stopped before anything was sent. */
async function writeRow<Row extends ReviewedRow>(
  row: Row,
  steps: WriteSteps<Row>,
  context: RetryContext & { status: string },
  setRow: (row: Row) => void,
): Promise<{ row: Row; stopsRun: boolean } | undefined> {
  const { prepare, send, isRejection, rejectedStatus = 'blocked', fallbackError, stopsRun } = steps
  let current = row
  const update = (changes: Partial<Row>) => {
    current = { ...current, ...changes }
    setRow(current)
  }
  const attempt = async () => {
    if (prepare && current.action === undefined) update({ action: await prepare(current, update) } as Partial<Row>)
    return send(current, current.action as ActionOf<Row>, update)
  }
  try {
    await retryAfterRateLimit(context, context.status, attempt)
    return { row: { ...current, status: 'done', error: undefined }, stopsRun: false }
  } catch (error) {
    const { stop } = context
    const isUnsent = prepare !== undefined && current.action === undefined
    if (error === stop.reason || (stop.aborted && isUnsent)) {
      if (current.action !== row.action) update({ action: row.action } as Partial<Row>)
      return undefined
    }
    const isRejected = isUnsent || (error instanceof ApiError && isRejection?.(error, row.status === 'unconfirmed'))
    const outcome = isRejected ? { status: rejectedStatus, action: undefined } : { status: 'unconfirmed' as const }
    const failedRow = { ...current, ...outcome, error: errorMessage(error, fallbackError) }
    return { row: failedRow, stopsRun: stopsRun(error, failedRow) }
  }
}
