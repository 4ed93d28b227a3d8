import type { PublicSession } from '../../shared/accounts/session.ts'
import type { RuleProgram, RuleSetAction } from '../../shared/mail/mail-rules.ts'
import { accountApi } from './account-api.ts'

/** The Sieve rules that sort incoming mail. */
export type RuleMembers = ReturnType<typeof mailRules>
export type AutomaticReplyMembers = ReturnType<typeof automaticReplies>

/** The mail server validates scripts before it responds. */
const TIMEOUT_MS = 60_000

export function mailRules(session: PublicSession, accountId: string) {
  const { get, post } = accountApi(session, accountId)
  return {
    load: (signal?: AbortSignal) => get('rules', {}, signal, TIMEOUT_MS),
    read: (id: string, signal?: AbortSignal) => get('rule', { id }, signal, TIMEOUT_MS),
    /** Only validates, without saving. */
    validate: (program: RuleProgram) => post('rule-validate', { accountId, program }, undefined, TIMEOUT_MS),
    save: (action: RuleSetAction) => post('rule-action', { accountId, action }, undefined, TIMEOUT_MS),
    /** Returns null if the rules work as the user has set them up. */
    warning: (signal?: AbortSignal) => get('rule-trouble', {}, signal, TIMEOUT_MS),
  }
}

export function automaticReplies(session: PublicSession, accountId: string) {
  const { read, action } = accountApi(session, accountId)
  return { load: read('automatic-replies'), save: action('automatic-replies-save') }
}
