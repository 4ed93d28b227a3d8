import { type JsonObject, isObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { type DraftInput, draftInput } from './draft-input.ts'
import { type StoredDraft, type StoredDraftFile, storedDraft } from './stored-draft.ts'

const LIMITS = { queue: 'drafts', maxMemoryMb: 256 }
/** Sanitizing this many elements is faster than starting a thread. */
const FEW_ELEMENTS = 3000

/**
 * Checks a draft that the page has sent. If it has many elements, that runs in a thread, so that other requests don't
 * have to wait.
 */
export async function checkedInput(given: unknown): Promise<DraftInput> {
  const isSmall = !isObject(given) || hasFewElements(given.html)
  return isSmall ? draftInput(given) : elsewhere<typeof draftInput>('draft-input.ts', 'draftInput', [given])
}

/** Does the same for a draft that is stored on the mail server. */
export async function checkedStored(email: JsonObject, files: StoredDraftFile[]): Promise<StoredDraft> {
  const bodies = isObject(email.bodyValues) ? Object.values(email.bodyValues) : []
  const isSmall = bodies.every((body) => !isObject(body) || hasFewElements(body.value))
  return isSmall
    ? storedDraft(email, files)
    : elsewhere<typeof storedDraft>('stored-draft.ts', 'storedDraft', [email, files])
}

function hasFewElements(html: unknown): boolean {
  return typeof html !== 'string' || html.split('<', FEW_ELEMENTS + 1).length <= FEW_ELEMENTS
}

async function elsewhere<Check extends (...given: never[]) => unknown>(
  module: string,
  name: string,
  given: Parameters<Check>,
): Promise<Awaited<ReturnType<Check>>> {
  try {
    return await runInThread<Check>(new URL(module, import.meta.url), name, given, LIMITS)
  } catch (error) {
    if (!(error instanceof ThreadError)) throw error
    throw new Failure(400, 'INVALID_DRAFT', 'This message has too much formatting. Simplify it and try again.')
  }
}
