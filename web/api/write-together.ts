import { messageOf } from '../lib/message-of.ts'
import { afterLimit } from './after-limit.ts'
import { ApiError } from './request.ts'
import { type ActionOf, isChosen, type ReviewedRow, type RunTelling, type WriteSteps } from './write-in-turn.ts'

export interface JointSteps<Row extends ReviewedRow, Answer>
  extends Pick<WriteSteps<Row>, 'otherwise' | 'settles' | 'follow'> {
  /** Told while rows are written. */
  status: string
  /** Most rows in one request. */
  most: number
  /** Whether a row can be written yet, or waits for the outcome of another one. */
  isDue?(row: Row): boolean
  /** Looks whether all is still as it was reviewed, and makes the actions. What it throws ends the run: nothing was sent. */
  prepare(due: Row[]): Promise<ActionOf<Row>[]>
  /** Gives an answer or an error for each action. */
  send(actions: ActionOf<Row>[]): Promise<(Answer | Error)[]>
  /** What the answer tells of a row. */
  learn?(answer: Answer): Partial<Row>
  /** Gives a row that was refused as it is to be tried once more, in the same run. */
  again?(row: Row, refusal: ApiError): Row | undefined
}

/** Does what `writeInTurn` does for rows that travel together: few requests, and an outcome for each row. */
export async function writeTogether<Row extends ReviewedRow, Answer extends object>(
  before: Row[],
  steps: JointSteps<Row, Answer>,
  telling: RunTelling<Row>,
): Promise<Row[]> {
  const { stop, tell, show, advance } = telling
  const { status, follow } = steps
  const total = before.filter(isChosen).length
  const patiently = <T>(work: () => Promise<T>) => afterLimit(telling, status, work)
  let rows = before
  for (;;) {
    const places = nextPlaces(rows, steps)
    if (stop.aborted || places.length === 0) return rows
    tell(status)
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
    show(rows)
    advance?.({ done: total - rows.filter(isChosen).length, total })
    if (places.some((place) => rows[place]!.status === 'open')) return rows
  }
}

/** What was sent before is asked for first, and by itself. */
function nextPlaces<Row extends ReviewedRow>(
  rows: Row[],
  { isDue, most }: Pick<JointSteps<Row, object>, 'isDue' | 'most'>,
): number[] {
  const chosen = [...rows.keys()].filter((place) => isChosen(rows[place]!))
  const open = chosen.filter((place) => rows[place]!.status === 'open')
  const next = open.length > 0 ? open : chosen.filter((place) => isDue?.(rows[place]!) ?? true)
  return next.slice(0, most)
}

function settled<Row extends ReviewedRow, Answer extends object>(
  row: Row,
  answer: Answer | Error,
  { learn, settles, again, otherwise }: JointSteps<Row, Answer>,
): Row {
  if (!(answer instanceof Error)) return { ...row, ...learn?.(answer), status: 'done', error: undefined }
  const error = messageOf(answer, otherwise)
  if (!(answer instanceof ApiError && settles?.(answer, row.status === 'open')))
    return { ...row, status: 'open', error }
  const refused: Row = { ...row, status: 'blocked', action: undefined, error }
  return again?.(refused, answer) ?? refused
}
