/*
 * Connects three HTTP endpoints to a `FileSharing` that is created anew for each request, with
 * input from the query string for reading and from the body for saving.
 */
import { body, csrf, noIdleLimit, originCheck } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { FilesJmap } from '../files-jmap.ts'
import { FileSharing } from './file-sharing.ts'

export const fileSharingRoutes: Route[] = [
  get('api/file-sharing', [], (exchange) =>
    sharing(exchange, exchange.query.get('accountId')).detail(exchange.query.get('id')),
  ),
  get('api/file-people', [], (exchange) =>
    sharing(exchange, exchange.query.get('accountId')).search(exchange.query.get('query')),
  ),
  post('api/file-share', [originCheck, csrf('Reconnect before changing sharing.'), noIdleLimit, body()], (exchange) =>
    sharing(exchange, exchange.body.accountId).save(exchange.body.action),
  ),
]

/**
 * Unlike the other objects here, the coordinator comes from `app`, so it isn't created per
 * request.
 */
function sharing({ app, connection }: Pick<SignedInExchange, 'app' | 'connection'>, accountId: unknown): FileSharing {
  return new FileSharing(new FilesJmap(connection, accountId, app.fileCoordinator))
}
