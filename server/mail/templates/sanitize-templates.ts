import { isObject } from '../../../shared/lib/json.ts'
import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { invalidText, sanitizeContents } from './template-content.ts'

const MODULE = new URL('./template-content.ts', import.meta.url)
const THREAD_OPTIONS = { queue: 'templates', maxMemoryMb: 256 }
/** In characters. Sanitizing this much HTML is faster than starting a thread. */
const MAX_LENGTH_WITHOUT_THREAD = 10_000

/** Sanitizes templates from the page. Large ones are handled in a thread, since that can take seconds. */
export async function sanitizeTemplates(templates: unknown[]): Promise<TemplateContent[]> {
  const size = templates.reduce((sum: number, each) => sum + (isObject(each) ? String(each.html ?? '').length : 0), 0)
  if (size <= MAX_LENGTH_WITHOUT_THREAD) return sanitizeContents(templates)
  try {
    return await runInThread<typeof sanitizeContents>(MODULE, 'sanitizeContents', [templates], THREAD_OPTIONS)
  } catch (error) {
    throw error instanceof ThreadError ? invalidText() : error
  }
}
