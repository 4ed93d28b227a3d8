import { useState } from 'react'
import { isSelected, type ReviewedRow, type RunContext } from '../api/write-sequentially.ts'
import type { Clock } from '../lib/clock.ts'
import type { Progress } from '../lib/task.ts'
import { throttle } from '../lib/throttle.ts'
import { type TaskHandle, useTask } from './use-task.ts'

type Work<Row> = (context: RunContext<Row>) => Promise<unknown>

export interface ReviewedRun<Row> extends Omit<TaskHandle, 'run' | 'pause' | 'cancel'> {
  rows: Row[]
  /** The number of rows that the next run writes. */
  selectedCount: number
  /** Whether there are unconfirmed rows. */
  hasUnconfirmed: boolean
  /** Whether writing has started. From then on, stopping completes the current row. */
  hasStarted: boolean
  status: string
  setRows(rows: Row[]): void
  clear(): void
  /** Fills the list without writing anything. Returns whether it succeeded. */
  review(read: Work<Row>, fallbackError: string): Promise<boolean>
  write(work: Work<Row>, fallbackError: string): Promise<boolean>
  stop(): void
}

/** The state of a list that is reviewed and then written row by row, in one or several runs: see `RunDialog`. */
export function useReviewedRun<Row extends ReviewedRow>(
  clock: Clock,
  canceledStatus = '',
  initialRows: Row[] | (() => Row[]) = [],
): ReviewedRun<Row> {
  const [rows, setRows] = useState(initialRows)
  const [hasStarted, setHasStarted] = useState(false)
  const [status, setStatus] = useState('')
  const { run, pause, cancel, ...task } = useTask()

  const runWork = (work: Work<Row>, fallbackError: string) =>
    run((stop, setProgress) => work({ stop, clock, setStatus, setRows, setProgress }), fallbackError)
  const clear = () => {
    setRows([])
    setStatus('')
  }
  return {
    ...task,
    rows,
    selectedCount: rows.filter(isSelected).length,
    hasUnconfirmed: rows.some((row) => row.status === 'unconfirmed'),
    hasStarted,
    status,
    setRows,
    clear,
    async review(read, fallbackError) {
      clear()
      const succeeded = await runWork(read, fallbackError)
      if (!succeeded) setStatus((current) => (current === canceledStatus ? current : ''))
      return succeeded
    },
    async write(write, fallbackError) {
      setHasStarted(true)
      const succeeded = await runWork(async (context) => {
        const [rows, status] = [throttle(context.setRows, clock), throttle(context.setStatus, clock)]
        const progress = throttle((current: Progress) => context.setProgress?.(current), clock)
        try {
          return await write({ ...context, setRows: rows.set, setStatus: status.set, setProgress: progress.set })
        } finally {
          for (const each of [rows, status, progress]) each.flush()
        }
      }, fallbackError)
      // Remove the status, because nothing is running any longer.
      if (!succeeded) setStatus('')
      return succeeded
    },
    stop() {
      if (hasStarted) return pause()
      cancel()
      setStatus(canceledStatus)
    },
  }
}
