import type { PublicSession } from '../../shared/accounts/session.ts'
import type { RuleProgram, RuleSetAction } from '../../shared/mail/mail-rules.ts'
import { accountApi } from './account-api.ts'

/** The rule sets that file incoming mail. */
export type RuleMembers = ReturnType<typeof mailRules>
export type AutomaticReplyMembers = ReturnType<typeof automaticReplies>

/** The mail server checks a script before it answers. */
const TIMEOUT = 60_000

export function mailRules(session: PublicSession, accountId: string) {
  const { get, post } = accountApi(session, accountId)
  return {
    load: (signal?: AbortSignal) => get('rules', {}, signal, TIMEOUT),
    read: (id: string, signal?: AbortSignal) => get('rule', { id }, signal, TIMEOUT),
    /** Changes nothing. */
    validate: (program: RuleProgram) => post('rule-validate', { accountId, program }, undefined, TIMEOUT),
    save: (action: RuleSetAction) => post('rule-action', { accountId, action }, undefined, TIMEOUT),
    /** Null when mail is filtered as the user believes. */
    trouble: (signal?: AbortSignal) => get('rule-trouble', {}, signal, TIMEOUT),
  }
}

export function automaticReplies(session: PublicSession, accountId: string) {
  const { read, action } = accountApi(session, accountId)
  return { load: read('automatic-replies'), save: action('automatic-replies-save') }
}
