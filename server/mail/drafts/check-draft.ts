import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { type DraftInput, parseDraftInput } from './draft-input.ts'
import { parseStoredDraft, type StoredDraft, type StoredDraftFile } from './stored-draft.ts'

const THREAD_OPTIONS = { queue: 'drafts', maxMemoryMb: 256 }
/** Sanitizing this many elements is faster than starting a thread. */
const MAX_ELEMENTS_WITHOUT_THREAD = 3000

/**
 * Checks a draft that the page has sent. If it has many elements, that runs in a thread, so that other requests don't
 * have to wait.
 */
export async function checkDraftInput(input: unknown): Promise<DraftInput> {
  const isSmall = !isObject(input) || hasFewElements(input.html)
  return isSmall
    ? parseDraftInput(input)
    : checkInThread<typeof parseDraftInput>('draft-input.ts', 'parseDraftInput', [input])
}

/** Checks a draft that is stored on the mail server, in a thread if it has many elements. */
export async function checkStoredDraft(email: JsonObject, files: StoredDraftFile[]): Promise<StoredDraft> {
  const bodies = isObject(email.bodyValues) ? Object.values(email.bodyValues) : []
  const isSmall = bodies.every((body) => !isObject(body) || hasFewElements(body.value))
  return isSmall
    ? parseStoredDraft(email, files)
    : checkInThread<typeof parseStoredDraft>('stored-draft.ts', 'parseStoredDraft', [email, files])
}

function hasFewElements(html: unknown): boolean {
  return (
    typeof html !== 'string' || html.split('<', MAX_ELEMENTS_WITHOUT_THREAD + 1).length <= MAX_ELEMENTS_WITHOUT_THREAD
  )
}

async function checkInThread<Check extends (...args: never[]) => unknown>(
  module: string,
  name: string,
  args: Parameters<Check>,
): Promise<Awaited<ReturnType<Check>>> {
  try {
    return await runInThread<Check>(new URL(module, import.meta.url), name, args, THREAD_OPTIONS)
  } catch (error) {
    if (!(error instanceof ThreadError)) throw error
    throw new Failure(400, 'INVALID_DRAFT', 'This message has too much formatting. Simplify it and try again.')
  }
}
