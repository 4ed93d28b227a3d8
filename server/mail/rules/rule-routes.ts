import { body, csrf, largeBody, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { AutomaticReplies } from './automatic-replies.ts'
import { MailRules } from './mail-rules.ts'
import type { PausedRules } from './paused-rules.ts'
import { decidesWhatFilters } from './rule-changes.ts'
import { RuleSets } from './rule-sets.ts'
import { ruleTrouble } from './rule-trouble.ts'

/** Enough for a script of the maximum size as JSON text. */
const RULES_LIMIT = 2_097_152
const REPLY_LIMIT = 32_768

const changing = [originCheck, csrf('Reconnect before changing mail rules.'), ...largeBody(RULES_LIMIT)]

export function ruleRoutes(paused: PausedRules | undefined, now: () => number): Route[] {
  return [
    get('api/rules', [], ({ mailServer, query }) => new RuleSets(mailServer, query.get('accountId')).inspect()),
    get('api/rule', [], ({ mailServer, query }) =>
      new RuleSets(mailServer, query.get('accountId')).read(query.get('id')),
    ),
    post('api/rule-validate', changing, async ({ mailServer, body }) => {
      const { source, model } = await new RuleSets(mailServer, body.accountId).validate(body.program)
      return { source, model }
    }),
    get('api/rule-trouble', [], ({ mailServer, query }) =>
      ruleTrouble(mailServer, query.get('accountId'), paused, now()),
    ),
    post('api/rule-action', changing, async ({ mailServer, body }) => {
      const rules = new MailRules(mailServer, body.accountId)
      const result = await rules.save(body.action)
      if (decidesWhatFilters(body.action)) paused?.forget(rules.sets.mail)
      return result
    }),
    get('api/automatic-replies', [], ({ mailServer, query }) =>
      new AutomaticReplies(mailServer, query.get('accountId')).inspect(),
    ),
    post(
      'api/automatic-replies-save',
      [originCheck, csrf('Reconnect before changing automatic replies.'), body(REPLY_LIMIT)],
      ({ mailServer, body }) => new AutomaticReplies(mailServer, body.accountId, paused).save(body.action),
    ),
  ]
}
