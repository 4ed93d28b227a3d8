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

const changeGuards = [originCheck, csrf('Reconnect before changing mail rules.'), ...largeBody(MAX_RULES_BYTES)]

export function ruleRoutes(pausedRules: PausedRules | undefined, now: () => number): Route[] {
  return [
    get('api/rules', [], ({ mailServer, query }) => new RuleSets(mailServer, query.get('accountId')).inspect()),
    get('api/rule', [], ({ mailServer, query }) =>
      new RuleSets(mailServer, query.get('accountId')).read(query.get('id')),
    ),
    post('api/rule-validate', changeGuards, async ({ mailServer, body }) => {
      const { source, model } = await new RuleSets(mailServer, body.accountId).validate(body.program)
      return { source, model }
    }),
    get('api/rule-trouble', [], ({ mailServer, query }) =>
      findRuleWarning(mailServer, query.get('accountId'), pausedRules, now()),
    ),
    post('api/rule-action', changeGuards, async ({ mailServer, body }) => {
      const rules = new MailRules(mailServer, body.accountId)
      const result = await rules.save(body.action)
      if (isActivation(body.action)) pausedRules?.forget(rules.sets.mail)
      return result
    }),
    get('api/automatic-replies', [], ({ mailServer, query }) =>
      new AutomaticReplies(mailServer, query.get('accountId')).inspect(),
    ),
    post(
      'api/automatic-replies-save',
      [originCheck, csrf('Reconnect before changing automatic replies.'), body(MAX_REPLY_BYTES)],
      ({ mailServer, body }) => new AutomaticReplies(mailServer, body.accountId, pausedRules).save(body.action),
    ),
  ]
}
