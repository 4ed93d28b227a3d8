/*
 * Maps the API paths for organising mail to the classes that do the work. A handler makes its
 * object afresh from the connection and the account id of the request, then passes on the action
 * unchecked, so that checking it is left to the class behind it. Changes go by POST and pass the
 * origin, CSRF and body guards; reads go by GET without guards and take their arguments from the
 * query string.
 */
import { body, csrf, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { ImageTrust } from './image-trust.ts'
import { MailActions } from './mail-actions.ts'
import { MailboxActions } from './mailbox-actions.ts'
import { mailboxSharing } from './mailbox-sharing.ts'
import { TagCatalog } from './tag-catalog.ts'

/** Enough for a thousand messages with their folders. */
const MAX_ACTIONS_BYTES = 1_048_576
/**
 * Shared by both lists below, so that one message and many are refused with the same words; tag
 * definitions and image permissions make their own guard because their text differs.
 */
const csrfGuard = csrf('Reconnect before organizing mail.')
const guards = [originCheck, csrfGuard, body()]
/**
 * 1,048,576 bytes for at most 1,000 actions leave about 1,048 bytes for each, its folder ids
 * included.
 */
const guardsForMany = [originCheck, csrfGuard, body(MAX_ACTIONS_BYTES)]
/** Enough for the maximum number of tags or trusted senders. */
const MAX_DOCUMENT_BYTES = 524_288

/**
 * A route that takes a list needs guardsForMany: with the plain guards a long list has only the
 * default size of body().
 */
export const organisingRoutes: Route[] = [
  post('api/mail-flag', guards, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).flag(body.action),
  ),
  post('api/mail-tag', guards, ({ mailServer, body }) => new MailActions(mailServer, body.accountId).tag(body.action)),
  post('api/mail-membership', guards, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).membership(body.action),
  ),
  post('api/mail-flags', guardsForMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).flags(body.actions),
  ),
  post('api/mail-tags', guardsForMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).tags(body.actions),
  ),
  post('api/mail-memberships', guardsForMany, ({ mailServer, body }) =>
    new MailActions(mailServer, body.accountId).memberships(body.actions),
  ),
  post('api/mailbox-action', guards, ({ mailServer, body }) =>
    new MailboxActions(mailServer, body.accountId).manage(body.action),
  ),
  get('api/mailbox-sharing', [], ({ mailServer, query }) =>
    mailboxSharing(mailServer, query.get('accountId')).detail(query.get('id')),
  ),
  get('api/mailbox-people', [], ({ mailServer, query }) =>
    mailboxSharing(mailServer, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  post('api/mailbox-share', guards, ({ mailServer, body }) =>
    mailboxSharing(mailServer, body.accountId).save(body.action),
  ),
  get('api/tag-catalog', [], ({ mailServer, query }) => new TagCatalog(mailServer, query.get('accountId')).read()),
  post(
    'api/tag-catalog-save',
    [originCheck, csrf('Reconnect before changing tag definitions.'), body(MAX_DOCUMENT_BYTES)],
    ({ mailServer, body }) => new TagCatalog(mailServer, body.accountId).save(body.action),
  ),
  get('api/image-trust', [], ({ mailServer, query }) => new ImageTrust(mailServer, query.get('accountId')).read()),
  post(
    'api/image-trust-save',
    [originCheck, csrf('Reconnect before changing image permissions.'), body(MAX_DOCUMENT_BYTES)],
    ({ mailServer, body }) => new ImageTrust(mailServer, body.accountId).save(body.action),
  ),
]
