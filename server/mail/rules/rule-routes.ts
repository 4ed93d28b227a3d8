import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Route, read, write } from '../../http/route.ts'
import { AutomaticReplies } from './automatic-replies.ts'
import { MailRules } from './mail-rules.ts'

/** A script of the longest size, with what JSON adds to it. */
const RULES_LIMIT = 2_097_152
const REPLY_LIMIT = 32_768

const changing = [originCheck, csrf('Reconnect before changing mail rules.'), body(RULES_LIMIT)]

export const ruleRoutes: Route[] = [
  read('api/rules', [], ({ service, query }) => new MailRules(...service).inspect(query.get('accountId'))),
  read('api/rule', [], ({ service, query }) => new MailRules(...service).read(query.get('accountId'), query.get('id'))),
  write('api/rule-validate', changing, async ({ service, body }) => {
    const { source, model } = await new MailRules(...service).validate(body.accountId, body.program)
    return { source, model }
  }),
  write('api/rule-action', changing, ({ service, body }) =>
    new MailRules(...service).save(body.accountId, body.action),
  ),
  read('api/automatic-replies', [], ({ service, query }) =>
    new AutomaticReplies(...service).inspect(query.get('accountId')),
  ),
  write(
    'api/automatic-replies-save',
    [originCheck, csrf('Reconnect before changing automatic replies.'), body(REPLY_LIMIT)],
    ({ service, body }) => new AutomaticReplies(...service).save(body.accountId, body.action),
  ),
]
