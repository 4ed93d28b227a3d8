/*
 * Maps the names of methods that read emails and threads to their handlers, which share the
 * signature `Method` and can be looked up by name.
 */
import type { Method } from '../call.ts'
import { getEmailChanges } from './email-changes.ts'
import { getEmails } from './email-get.ts'
import { parseEmails } from './email-parse.ts'
import { queryEmails } from './email-query.ts'
import { getThreads } from './threads.ts'

export const readingMethods: Record<string, Method> = {
  'Email/get': getEmails,
  'Email/query': queryEmails,
  'Email/changes': getEmailChanges,
  'Email/parse': parseEmails,
  'Thread/get': getThreads,
}
