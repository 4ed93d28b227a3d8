import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Route, get, post } from '../../http/route.ts'
import { MailboxActions } from './folder-management.ts'
import { mailboxSharing } from './folder-sharing.ts'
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
  post('api/mail-flag', organising, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).flag(body.action),
  ),
  post('api/mail-tag', organising, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).tag(body.action),
  ),
  post('api/mail-membership', organising, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).membership(body.action),
  ),
  post('api/mail-flags', organisingMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).flags(body.actions),
  ),
  post('api/mail-tags', organisingMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).tags(body.actions),
  ),
  post('api/mail-memberships', organisingMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).memberships(body.actions),
  ),
  post('api/mailbox-action', organising, ({ mailServer, body }) =>
    new MailboxActions(mailServer, body.accountId).manage(body.action),
  ),
  get('api/mailbox-sharing', [], ({ mailServer, query }) =>
    mailboxSharing(mailServer, query.get('accountId')).detail(query.get('id')),
  ),
  get('api/mailbox-people', [], ({ mailServer, query }) =>
    mailboxSharing(mailServer, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  post('api/mailbox-share', organising, ({ mailServer, body }) =>
    mailboxSharing(mailServer, body.accountId).save(body.action),
  ),
  get('api/tag-catalog', [], ({ mailServer, query }) => new TagCatalog(mailServer, query.get('accountId')).read()),
  post(
    'api/tag-catalog-save',
    [originCheck, csrf('Reconnect before changing tag definitions.'), body(DOCUMENT_LIMIT)],
    ({ mailServer, body }) => new TagCatalog(mailServer, body.accountId).save(body.action),
  ),
  get('api/image-trust', [], ({ mailServer, query }) => new ImageTrust(mailServer, query.get('accountId')).read()),
  post(
    'api/image-trust-save',
    [originCheck, csrf('Reconnect before changing image permissions.'), body(DOCUMENT_LIMIT)],
    ({ mailServer, body }) => new ImageTrust(mailServer, body.accountId).save(body.action),
  ),
]
