import { body, csrf, originCheck } from '../http/guards.ts'
import { type Route, read, write } from '../http/route.ts'
import { JmapConnection } from '../jmap/connection.ts'
import { ContactActions } from './contact-actions.ts'

const connected = csrf('Reconnect before organizing mail.')
/** A contact travels with its new picture. */
const CONTACT_LIMIT = 2_097_152

export const contactEditingRoutes: Route[] = [
  read('api/contact-editor', [], ({ service, query }) =>
    new ContactActions(new JmapConnection(...service), query.get('accountId')).editor(query.get('id') ?? ''),
  ),
  write('api/contact-action', [originCheck, connected, body(CONTACT_LIMIT)], ({ service, body }) =>
    new ContactActions(new JmapConnection(...service), body.accountId).save(body.action),
  ),
]
