import { useState } from 'react'
import { isChosen, type ReviewedRow, type RunTelling } from '../api/write-in-turn.ts'
import type { Clock } from '../lib/clock.ts'
import { latestOf } from '../lib/latest-of.ts'
import type { Progress } from '../lib/task.ts'
import { type TaskInPage, useTask } from './use-task.ts'

type Work<Row> = (telling: RunTelling<Row>) => Promise<unknown>

export interface ReviewedRun<Row> extends Omit<TaskInPage, 'run' | 'pause' | 'cancel'> {
  rows: Row[]
  /** How many the next run writes. */
  chosen: number
  /** Whether one may have been written although its answer was lost. */
  open: boolean
  /** Writing has begun. From then on a stop lets the present row end. */
  begun: boolean
  status: string
  show(rows: Row[]): void
  clear(): void
  /** Fills the list anew; nothing is written. Tells whether it worked. */
  review(read: Work<Row>, otherwise: string): Promise<boolean>
  write(work: Work<Row>, otherwise: string): Promise<boolean>
  stop(): void
}

/** A list that is reviewed and then written row by row, over as many runs as it takes: see `RunDialog`. */
export function useReviewedRun<Row extends ReviewedRow>(
  clock: Clock,
  cancelled = '',
  first: Row[] | (() => Row[]) = [],
): ReviewedRun<Row> {
  const [rows, show] = useState(first)
  const [begun, setBegun] = useState(false)
  const [status, tell] = useState('')
  const { run, pause, cancel, ...task } = useTask()

  const work = (work: Work<Row>, otherwise: string) =>
    run((stop, advance) => work({ stop, clock, tell, show, advance }), otherwise)
  const clear = () => {
    show([])
    tell('')
  }
  return {
    ...task,
    rows,
    chosen: rows.filter(isChosen).length,
    open: rows.some((row) => row.status === 'open'),
    begun,
    status,
    show,
    clear,
    async review(read, otherwise) {
      clear()
      const worked = await work(read, otherwise)
      if (!worked) tell((now) => (now === cancelled ? now : ''))
      return worked
    },
    async write(write, otherwise) {
      setBegun(true)
      const worked = await work(async (telling) => {
        const [rows, status] = [latestOf(telling.show, clock), latestOf(telling.tell, clock)]
        const progress = latestOf((now: Progress) => telling.advance?.(now), clock)
        try {
          return await write({ ...telling, show: rows.set, tell: status.set, advance: progress.set })
        } finally {
          for (const each of [rows, status, progress]) each.flush()
        }
      }, otherwise)
      // Nothing is under way any more.
      if (!worked) tell('')
      return worked
    },
    stop() {
      if (begun) return pause()
      cancel()
      tell(cancelled)
    },
  }
}
