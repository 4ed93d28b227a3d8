/*
 * Maps the API paths for mail rules and automatic replies to the classes that do the work.
 * Handlers create a fresh object for the requested account, so no rule data is kept here between
 * requests. Only `pausedRules` is shared by the routes, and it may be undefined.
 */
import { body, csrf, largeBody, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { AutomaticReplies } from './automatic-replies.ts'
import { findRuleWarning } from './find-rule-warning.ts'
import { MailRules } from './mail-rules.ts'
import type { PausedRules } from './paused-rules.ts'
import { isActivation } from './rule-changes.ts'
import { RuleSets } from './rule-sets.ts'

/** Enough for a script of the maximum size as JSON text. */
const MAX_RULES_BYTES = 2_097_152
const MAX_REPLY_BYTES = 32_768

/**
 * Validation uses these guards as well: it saves no script, but uploads one to the mail server.
 */
const changeGuards = [originCheck, csrf('Reconnect before changing mail rules.'), ...largeBody(MAX_RULES_BYTES)]

export function ruleRoutes(pausedRules: PausedRules | undefined, now: () => number): Route[] {
  return [
    get('api/rules', [], ({ connection, query }) => new RuleSets(connection, query.get('accountId')).inspect()),
    get('api/rule', [], ({ connection, query }) =>
      new RuleSets(connection, query.get('accountId')).read(query.get('id')),
    ),
    post('api/rule-validate', changeGuards, async ({ connection, body }) => {
      // The id of the uploaded script is left out of the response.
      const { source, model } = await new RuleSets(connection, body.accountId).validate(body.program)
      return { source, model }
    }),
    get('api/rule-trouble', [], ({ connection, query }) =>
      findRuleWarning(connection, query.get('accountId'), pausedRules, now()),
    ),
    post('api/rule-action', changeGuards, async ({ connection, body }) => {
      const rules = new MailRules(connection, body.accountId)
      const result = await rules.save(body.action)
      // Runs only after the save has succeeded. If it throws, the paused rules stay as they were.
      if (isActivation(body.action)) pausedRules?.forget(rules.sets.mail)
      return result
    }),
    get('api/automatic-replies', [], ({ connection, query }) =>
      new AutomaticReplies(connection, query.get('accountId')).inspect(),
    ),
    post(
      'api/automatic-replies-save',
      [originCheck, csrf('Reconnect before changing automatic replies.'), body(MAX_REPLY_BYTES)],
      ({ connection, body }) => new AutomaticReplies(connection, body.accountId, pausedRules).save(body.action),
    ),
  ]
}
