import { errorMessage } from '../lib/error-message.ts'
import type { Progress } from '../lib/task.ts'
import { type RetryContext, retryAfterRateLimit } from './rate-limit.ts'
import { ApiError } from './request.ts'
import type { IsRejection } from './unconfirmed-write.ts'

/** One thing of a list that is looked at first, and written when the user agrees. */
export interface ReviewedRow<Action = unknown> {
  /** "blocked" is never written. What was sent for an "open" one may have arrived, or not. */
  status: 'ready' | 'blocked' | 'unconfirmed' | 'done'
  /** The user can leave it out. */
  selected?: boolean
  /** Why it is blocked, open, or still not written. */
  error?: string
  /** What is sent for it. While its outcome is open, this is sent again, unchanged; rows can share one. */
  action?: Action
}

/** Shows a review or a run in its dialog while it goes on. */
export interface RunContext<Row> extends RetryContext {
  setRows(rows: Row[]): void
  setProgress?(progress: Progress): void
}

export type ActionOf<Row extends ReviewedRow> = NonNullable<Row['action']>

export interface WriteSteps<Row extends ReviewedRow> {
  /** Told while the row is worked on. */
  status(row: Row, progress: Progress): string
  /**
   * Makes the action of a row that the review gave none, and may first look whether all is still as it was reviewed.
   * `change` tells more of the row: how far it is, or what a later try can use, like the receipt of an upload.
   */
  prepare?(row: Row, change: (changes: Partial<Row>) => void): Promise<ActionOf<Row>>
  send(row: Row, action: ActionOf<Row>, change: (changes: Partial<Row>) => void): Promise<unknown>
  /** What to tell when a failure has no words of its own. */
  fallbackError: string
  /** Which failures prove that nothing was written; without it none does. */
  isRejection?: IsRejection
  /** What a row is then, or when it could not be prepared: "ready" is prepared anew by the next run. */
  refused?: 'blocked' | 'ready'
  /** Whether nothing more is tried after a failure; `row` says what it meant. */
  stopsRun(error: unknown, row: Row): boolean
  /** What the outcome of one row means for others. */
  follow?(rows: Row[], settled: Row): Row[]
}

export function isPending({ status }: ReviewedRow): boolean {
  return status === 'ready' || status === 'unconfirmed'
}

/** What the next run writes. */
export function isSelected(row: ReviewedRow): boolean {
  return isPending(row) && row.selected !== false
}

/** Writes the chosen rows one after another, up to a stop, and gives all as they are then. */
export async function writeSequentially<Row extends ReviewedRow>(
  before: Row[],
  steps: WriteSteps<Row>,
  context: RunContext<Row>,
): Promise<Row[]> {
  const { stop, setStatus, setRows, setProgress } = context
  let rows = before
  const chosen = [...before.keys()].filter((place) => isSelected(before[place]!))
  for (const [index, place] of chosen.entries()) {
    const row = rows[place]!
    if (stop.aborted) break
    // The outcome of another one was also its own.
    if (row !== before[place]) continue
    const progress = { done: index + 1, total: chosen.length }
    const status = steps.status(row, progress)
    setStatus(status)
    const tried = await writeRow(row, steps, { ...context, status }, (now) => {
      rows = rows.with(place, now)
      setRows(rows)
    })
    if (!tried) break
    rows = rows.with(place, tried.row)
    rows = steps.follow?.(rows, tried.row) ?? rows
    setRows(rows)
    setProgress?.(progress)
    if (tried.ends) break
  }
  return rows
}

/** The row as it is after a try; nothing when that was stopped before anything was written. */
async function writeRow<Row extends ReviewedRow>(
  row: Row,
  steps: WriteSteps<Row>,
  context: RetryContext & { status: string },
  show: (row: Row) => void,
): Promise<{ row: Row; ends: boolean } | undefined> {
  const { prepare, send, isRejection, refused = 'blocked', fallbackError, stopsRun } = steps
  let now = row
  const change = (changes: Partial<Row>) => {
    now = { ...now, ...changes }
    show(now)
  }
  const attempt = async () => {
    if (prepare && now.action === undefined) change({ action: await prepare(now, change) } as Partial<Row>)
    return send(now, now.action as ActionOf<Row>, change)
  }
  try {
    await retryAfterRateLimit(context, context.status, attempt)
    return { row: { ...now, status: 'done', error: undefined }, ends: false }
  } catch (error) {
    const { stop } = context
    const isUnsent = prepare !== undefined && now.action === undefined
    if (error === stop.reason || (stop.aborted && isUnsent)) {
      if (now.action !== row.action) change({ action: row.action } as Partial<Row>)
      return undefined
    }
    const isSettled = isUnsent || (error instanceof ApiError && isRejection?.(error, row.status === 'unconfirmed'))
    const outcome = isSettled ? { status: refused, action: undefined } : { status: 'unconfirmed' as const }
    const settled = { ...now, ...outcome, error: errorMessage(error, fallbackError) }
    return { row: settled, ends: stopsRun(error, settled) }
  }
}
