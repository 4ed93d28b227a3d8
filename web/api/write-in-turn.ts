import { messageOf } from '../lib/message-of.ts'
import type { Progress } from '../lib/task.ts'
import { afterLimit, type Limited } from './after-limit.ts'
import type { Settles } from './open-write.ts'
import { ApiError } from './request.ts'

/** One thing of a list that is looked at first, and written when the user agrees. */
export interface ReviewedRow<Action = unknown> {
  /** "blocked" is never written. What was sent for an "open" one may have arrived, or not. */
  status: 'ready' | 'blocked' | 'open' | 'done'
  /** The user can leave it out. */
  selected?: boolean
  /** Why it is blocked, open, or still not written. */
  error?: string
  /** What is sent for it. While its outcome is open, this is sent again, unchanged; rows can share one. */
  action?: Action
}

/** What a review or a run tells while it goes on. */
export interface RunTelling<Row> extends Limited {
  show(rows: Row[]): void
  advance?(progress: Progress): void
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
  otherwise: string
  /** Which failures prove that nothing was written; without it none does. */
  settles?: Settles
  /** What a row is then, or when it could not be prepared: "ready" is prepared anew by the next run. */
  refused?: 'blocked' | 'ready'
  /** Whether nothing more is tried after a failure; `row` says what it meant. */
  endsRun(error: unknown, row: Row): boolean
  /** What the outcome of one row means for others. */
  follow?(rows: Row[], settled: Row): Row[]
}

export function isPending({ status }: ReviewedRow): boolean {
  return status === 'ready' || status === 'open'
}

/** What the next run writes. */
export function isChosen(row: ReviewedRow): boolean {
  return isPending(row) && row.selected !== false
}

/** Writes the chosen rows one after another, up to a stop, and gives all as they are then. */
export async function writeInTurn<Row extends ReviewedRow>(
  before: Row[],
  steps: WriteSteps<Row>,
  telling: RunTelling<Row>,
): Promise<Row[]> {
  const { stop, tell, show, advance } = telling
  let rows = before
  const chosen = [...before.keys()].filter((place) => isChosen(before[place]!))
  for (const [index, place] of chosen.entries()) {
    const row = rows[place]!
    if (stop.aborted) break
    // The outcome of another one was also its own.
    if (row !== before[place]) continue
    const progress = { done: index + 1, total: chosen.length }
    const status = steps.status(row, progress)
    tell(status)
    const tried = await writeRow(row, steps, { ...telling, status }, (now) => {
      rows = rows.with(place, now)
      show(rows)
    })
    if (!tried) break
    rows = rows.with(place, tried.row)
    rows = steps.follow?.(rows, tried.row) ?? rows
    show(rows)
    advance?.(progress)
    if (tried.ends) break
  }
  return rows
}

/** The row as it is after a try; nothing when that was stopped before anything was written. */
async function writeRow<Row extends ReviewedRow>(
  row: Row,
  steps: WriteSteps<Row>,
  limited: Limited & { status: string },
  show: (row: Row) => void,
): Promise<{ row: Row; ends: boolean } | undefined> {
  const { prepare, send, settles, refused = 'blocked', otherwise, endsRun } = steps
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
    await afterLimit(limited, limited.status, attempt)
    return { row: { ...now, status: 'done', error: undefined }, ends: false }
  } catch (error) {
    const { stop } = limited
    const isUnsent = prepare !== undefined && now.action === undefined
    if (error === stop.reason || (stop.aborted && isUnsent)) {
      if (now.action !== row.action) change({ action: row.action } as Partial<Row>)
      return undefined
    }
    const isSettled = isUnsent || (error instanceof ApiError && settles?.(error, row.status === 'open'))
    const outcome = isSettled ? { status: refused, action: undefined } : { status: 'open' as const }
    const settled = { ...now, ...outcome, error: messageOf(error, otherwise) }
    return { row: settled, ends: endsRun(error, settled) }
  }
}
