/*
 * Connects three HTTP endpoints to a `FileSharing` that is created anew for each request. The two
 * reading routes take their input from the query string. The saving route takes it from the body,
 * after guards for the origin, the CSRF token and the body itself.
 */
import { body, csrf, noIdleLimit, originCheck } from '../http/guards.ts'
import { type Route, read, write } from '../http/route.ts'
import type { JmapConnection } from '../jmap/connection.ts'
import { FilesJmap } from './files-jmap.ts'
import { FileSharing } from './sharing/file-sharing.ts'

export const fileSharingRoutes: Route[] = [
  read('api/file-sharing', [], ({ mailServer, query }) =>
    sharing(mailServer, query.get('accountId')).detail(query.get('id')),
  ),
  read('api/file-people', [], ({ mailServer, query }) =>
    sharing(mailServer, query.get('accountId')).search(query.get('query')),
  ),
  write(
    'api/file-share',
    [originCheck, csrf('Reconnect before changing sharing.'), noIdleLimit, body()],
    ({ mailServer, body }) => sharing(mailServer, body.accountId).save(body.action),
  ),
]

function sharing(mailServer: JmapConnection, accountId: unknown): FileSharing {
  return new FileSharing(new FilesJmap(mailServer, accountId))
}
