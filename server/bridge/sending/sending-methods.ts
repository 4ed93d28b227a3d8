/*
 * Maps the JMAP method names for the sender identity and for submissions to the functions that
 * answer them.
 */
import type { Method } from '../call.ts'
import { getIdentities, setIdentities } from './identities.ts'
import { getSubmissions, querySubmissions, setSubmissions } from './submissions.ts'

export const sendingMethods: Record<string, Method> = {
  'Identity/get': getIdentities,
  'Identity/set': setIdentities,
  'EmailSubmission/get': getSubmissions,
  'EmailSubmission/query': querySubmissions,
  'EmailSubmission/set': setSubmissions,
}
