import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Route, read, write } from '../../http/route.ts'
import { MailboxActions } from './folder-management.ts'
import { MailboxSharing } from './folder-sharing.ts'
import { ImageTrust } from './image-trust.ts'
import { MailActions } from './mail-actions.ts'
import { TagCatalog } from './tag-catalog.ts'

/** A thousand messages with their folders. */
const MANY_LIMIT = 1_048_576
const connected = csrf('Reconnect before organizing mail.')
const organising = [originCheck, connected, body()]
const organisingMany = [originCheck, connected, body(MANY_LIMIT)]
/** A full catalog of tags or list of senders is longer than other requests. */
const DOCUMENT_LIMIT = 524_288

export const organisingRoutes: Route[] = [
  write('api/mail-flag', organising, ({ service, body }) =>
    new MailActions(...service).flag(body.accountId, body.action),
  ),
  write('api/mail-tag', organising, ({ service, body }) =>
    new MailActions(...service).tag(body.accountId, body.action),
  ),
  write('api/mail-membership', organising, ({ service, body }) =>
    new MailActions(...service).membership(body.accountId, body.action),
  ),
  write('api/mail-flags', organisingMany, ({ service, body }) =>
    new MailActions(...service).flags(body.accountId, body.actions),
  ),
  write('api/mail-tags', organisingMany, ({ service, body }) =>
    new MailActions(...service).tags(body.accountId, body.actions),
  ),
  write('api/mail-memberships', organisingMany, ({ service, body }) =>
    new MailActions(...service).memberships(body.accountId, body.actions),
  ),
  write('api/mailbox-action', organising, ({ service, body }) =>
    new MailboxActions(...service).manage(body.accountId, body.action),
  ),
  read('api/mailbox-sharing', [], ({ service, query }) =>
    new MailboxSharing(...service).detail(query.get('accountId'), query.get('id')),
  ),
  read('api/mailbox-people', [], ({ service, query }) =>
    new MailboxSharing(...service).search(query.get('accountId'), query.get('id'), query.get('query')),
  ),
  write('api/mailbox-share', organising, ({ service, body }) =>
    new MailboxSharing(...service).save(body.accountId, body.action),
  ),
  read('api/tag-catalog', [], ({ service, query }) => new TagCatalog(...service).read(query.get('accountId'))),
  write(
    'api/tag-catalog-save',
    [originCheck, csrf('Reconnect before changing tag definitions.'), body(DOCUMENT_LIMIT)],
    ({ service, body }) => new TagCatalog(...service).save(body.accountId, body.action),
  ),
  read('api/image-trust', [], ({ service, query }) => new ImageTrust(...service).read(query.get('accountId'))),
  write(
    'api/image-trust-save',
    [originCheck, csrf('Reconnect before changing image permissions.'), body(DOCUMENT_LIMIT)],
    ({ service, body }) => new ImageTrust(...service).save(body.accountId, body.action),
  ),
]
