import { isObject } from '../../../shared/lib/json.ts'
import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { cleanedContents, tooLong } from './template-content.ts'

const MODULE = new URL('./template-content.ts', import.meta.url)
const LIMITS = { queue: 'templates', maxMemoryMb: 256 }
/** As much formatted text is cleaned faster than a thread starts. */
const SMALL = 10_000

/** What comes from the page as it is kept. Cleaning large texts takes seconds, in which others are served. */
export async function templateContents(given: unknown[]): Promise<TemplateContent[]> {
  const size = given.reduce((sum: number, each) => sum + (isObject(each) ? String(each.html ?? '').length : 0), 0)
  if (size <= SMALL) return cleanedContents(given)
  try {
    return await runInThread<typeof cleanedContents>(MODULE, 'cleanedContents', [given], LIMITS)
  } catch (error) {
    throw error instanceof ThreadError ? tooLong() : error
  }
}
