import { object } from '../../../shared/lib/json.ts'
import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { inSharedTurn } from '../../jmap/turns.ts'
import { Failure } from '../../lib/failure.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import type { ContentAnswer } from './content-worker.ts'
import { templateContent, tooLong } from './template-content.ts'

const WORKER = new URL('./content-worker.ts', import.meta.url)
const MEMORY = 256
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2
/** As much formatted text is cleaned faster than a thread starts. */
const SMALL = 10_000

/** What comes from the page as it is kept. Cleaning large texts takes seconds, in which others are served. */
export async function templateContents(given: unknown[]): Promise<TemplateContent[]> {
  const size = given.reduce((sum: number, each) => sum + (object(each) ? String(each.html ?? '').length : 0), 0)
  if (size <= SMALL) return given.map((each) => templateContent(each))
  try {
    const cleaning = inSharedTurn('templates', MOST_AT_ONCE, () => runWorker(WORKER, given, { memory: MEMORY }))
    const answer = (await cleaning) as ContentAnswer
    if ('code' in answer) throw new Failure(answer.status, answer.code, answer.message)
    return answer
  } catch (error) {
    throw error instanceof WorkerEnded ? tooLong() : error
  }
}
