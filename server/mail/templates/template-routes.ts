import { csrf, largeBody, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { waitForUserTurn } from '../../lib/concurrency.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import type { MailTemplateStore } from './mail-templates.ts'

/** Enough to import a full library. */
const MAX_LIBRARY_BYTES = 4_194_304

const vaultGuard = vault(
  'TEMPLATES_UNAVAILABLE',
  'Saved templates require persistent storage on this Tavro installation.',
)

/** If `templates` is undefined, `vaultGuard` rejects all requests. */
export function templateRoutes(templates: MailTemplateStore | undefined): Route[] {
  return [
    get('api/mail-templates', [vaultGuard], async (exchange) => {
      const scope = await templateScope(exchange, exchange.query.get('accountId'))
      // Reading a full library takes a while.
      await waitForUserTurn()
      return templates!.list(scope)
    }),
    post(
      'api/mail-templates',
      [vaultGuard, originCheck, csrf('Reconnect before changing templates.'), ...largeBody(MAX_LIBRARY_BYTES)],
      async (exchange) => {
        const accountId = exchange.body.accountId ?? exchange.query.get('accountId')
        return templates!.act(await templateScope(exchange, accountId), exchange.body.action)
      },
    ),
  ]
}

/** Returns the scope of an account. Throws if no messages can be written in it, since it then needs no templates. */
async function templateScope({ connection }: Pick<SignedInExchange, 'connection'>, accountId: unknown): Promise<Scope> {
  const mail = new ReadOnlyJmap(connection, accountId)
  const { draftsEnabled } = await mail.writingOptions()
  if (!draftsEnabled)
    throw new Failure(403, 'TEMPLATES_DISABLED', 'Templates are unavailable for this read-only or disabled account.')
  return [connection.server.sessionUrl, connection.session.username, mail.account.id]
}
