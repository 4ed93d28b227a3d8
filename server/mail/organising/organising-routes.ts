import { body, csrf, originCheck } from '../../http/guards.ts'
import { type Route, read, write } from '../../http/route.ts'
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
  write('api/mail-flag', organising, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).flag(body.action),
  ),
  write('api/mail-tag', organising, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).tag(body.action),
  ),
  write('api/mail-membership', organising, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).membership(body.action),
  ),
  write('api/mail-flags', organisingMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).flags(body.actions),
  ),
  write('api/mail-tags', organisingMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).tags(body.actions),
  ),
  write('api/mail-memberships', organisingMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).memberships(body.actions),
  ),
  write('api/mailbox-action', organising, ({ mailServer, body }) =>
    new MailboxActions(mailServer, body.accountId).manage(body.action),
  ),
  read('api/mailbox-sharing', [], ({ mailServer, query }) =>
    mailboxSharing(mailServer, query.get('accountId')).detail(query.get('id')),
  ),
  read('api/mailbox-people', [], ({ mailServer, query }) =>
    mailboxSharing(mailServer, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  write('api/mailbox-share', organising, ({ mailServer, body }) =>
    mailboxSharing(mailServer, body.accountId).save(body.action),
  ),
  read('api/tag-catalog', [], ({ mailServer, query }) => new TagCatalog(mailServer, query.get('accountId')).read()),
  write(
    'api/tag-catalog-save',
    [originCheck, csrf('Reconnect before changing tag definitions.'), body(DOCUMENT_LIMIT)],
    ({ mailServer, body }) => new TagCatalog(mailServer, body.accountId).save(body.action),
  ),
  read('api/image-trust', [], ({ mailServer, query }) => new ImageTrust(mailServer, query.get('accountId')).read()),
  write(
    'api/image-trust-save',
    [originCheck, csrf('Reconnect before changing image permissions.'), body(DOCUMENT_LIMIT)],
    ({ mailServer, body }) => new ImageTrust(mailServer, body.accountId).save(body.action),
  ),
]
