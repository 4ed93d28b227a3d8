import { messageOf } from '../lib/message-of.ts'
import type { Progress } from '../lib/task.ts'
import { afterLimit, type Limited } from './after-limit.ts'

/** One thing of a file. */
export interface FileRow {
  selected: boolean
  status: 'ready' | 'imported' | 'failed'
  /** Why it cannot be imported, or was not. */
  error?: string
}

/** What a run tells while it goes on. */
export interface ImportTelling<Row> extends Limited {
  show(rows: Row[]): void
  advance?(progress: Progress): void
}

interface ImportSteps<Row> {
  isChosen(row: Row): boolean
  nameOf(row: Row): string
  /** Gives what is to be said of the row from now on. */
  write(row: Row): Promise<Partial<Row>>
  /** What to tell when the server gives no reason. */
  otherwise: string
  /** After such a failure nothing more is tried. */
  endsRun(error: unknown): boolean
}

/** Writes the chosen rows one by one. One that failed stays selected: the next run sends it again just as it was. */
export async function importInTurn<Row extends FileRow>(
  before: Row[],
  { isChosen, nameOf, write, otherwise, endsRun }: ImportSteps<Row>,
  telling: ImportTelling<Row>,
): Promise<Row[]> {
  const { stop, tell, show, advance } = telling
  const rows = [...before]
  const chosen = rows.filter(isChosen)
  for (const [index, row] of chosen.entries()) {
    if (stop.aborted) break
    const done = index + 1
    const status = `Importing ${done} of ${chosen.length}: ${nameOf(row)}`
    tell(status)
    const end = (changes: Partial<Row> | FileRow) => {
      rows[rows.indexOf(row)] = { ...row, ...changes }
      show([...rows])
      advance?.({ done, total: chosen.length })
    }
    try {
      const written = await afterLimit(telling, status, () => write(row))
      end({ ...written, status: 'imported', selected: false, error: undefined })
    } catch (error) {
      // Stopped while the server wanted a rest: nothing of this one was written.
      if (error === stop.reason) break
      end({ status: 'failed', selected: true, error: messageOf(error, otherwise) })
      if (endsRun(error)) break
    }
  }
  return rows
}
