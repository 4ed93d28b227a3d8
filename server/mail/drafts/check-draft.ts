import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { inSharedTurn } from '../../jmap/turns.ts'
import { Failure } from '../../lib/failure.ts'
import { runWorker, WorkerEnded } from '../../lib/run-worker.ts'
import { type DraftInput, draftInput } from './draft-input.ts'
import type { DraftAnswer, draftWork } from './draft-worker.ts'
import { type StoredDraft, type StoredDraftFile, storedDraft } from './stored-draft.ts'

const WORKER = new URL('./draft-worker.ts', import.meta.url)
const MEMORY = 256
/** What all of them take is taken from everybody else. */
const MOST_AT_ONCE = 2
/** So many elements are cleaned faster than a thread starts. */
const FEW_ELEMENTS = 3000

/** A draft as it came from the page, checked. A text full of elements takes a while, in which others are served. */
export async function checkedInput(given: unknown): Promise<DraftInput> {
  const isSmall = !object(given) || hasFewElements(given.html)
  return isSmall ? draftInput(given) : ((await elsewhere('draftInput', [given])) as DraftInput)
}

/** The same for one as the mail server has it. */
export async function checkedStored(email: JsonObject, files: StoredDraftFile[]): Promise<StoredDraft> {
  const bodies = object(email.bodyValues) ? Object.values(email.bodyValues) : []
  const isSmall = bodies.every((body) => !object(body) || hasFewElements(body.value))
  return isSmall ? storedDraft(email, files) : ((await elsewhere('storedDraft', [email, files])) as StoredDraft)
}

function hasFewElements(html: unknown): boolean {
  return typeof html !== 'string' || html.split('<', FEW_ELEMENTS + 1).length <= FEW_ELEMENTS
}

async function elsewhere(work: keyof typeof draftWork, given: unknown[]): Promise<unknown> {
  try {
    const checking = inSharedTurn('drafts', MOST_AT_ONCE, () => runWorker(WORKER, { work, given }, { memory: MEMORY }))
    const answer = (await checking) as DraftAnswer
    if ('value' in answer) return answer.value
    throw new Failure(answer.status, answer.code, answer.message)
  } catch (error) {
    if (!(error instanceof WorkerEnded)) throw error
    throw new Failure(400, 'INVALID_DRAFT', 'This message has too much formatting. Simplify it and try again.')
  }
}
