import { csrf, largeBody, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import type { MailTemplateStore } from './mail-templates.ts'

/** A full library, as an import brings it. */
const LIBRARY_LIMIT = 4_194_304

const storage = vault('TEMPLATES_UNAVAILABLE', 'Saved templates require persistent storage on this Tavro installation.')

/** Without a store every request is refused by its first guard. */
export function templateRoutes(templates: MailTemplateStore | undefined): Route[] {
  return [
    get('api/mail-templates', [storage], async (exchange) => {
      const scope = await templateScope(exchange, exchange.query.get('accountId'))
      // A full library takes a while to read.
      await waitForUserTurn()
      return templates!.list(scope)
    }),
    post(
      'api/mail-templates',
      [storage, originCheck, csrf('Reconnect before changing templates.'), ...largeBody(LIBRARY_LIMIT)],
      async (exchange) => {
        const accountId = exchange.body.accountId ?? exchange.query.get('accountId')
        return templates!.act(await templateScope(exchange, accountId), exchange.body.action)
      },
    ),
  ]
}

/** The account that keeps its templates; only where messages are written there is a use for them. */
async function templateScope({ mailServer }: Pick<SignedInExchange, 'mailServer'>, accountId: unknown): Promise<Scope> {
  const mail = new ReadOnlyJmap(mailServer, accountId)
  const { draftsEnabled } = await mail.writingOptions()
  if (!draftsEnabled)
    throw new Failure(403, 'TEMPLATES_DISABLED', 'Templates are unavailable for this read-only or disabled account.')
  return [mailServer.server.sessionUrl, mailServer.session.username, mail.account.id]
}
