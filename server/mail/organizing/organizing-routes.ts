/*
 * Connects the addresses for organizing mail with the classes that do the work. Each handler
 * builds its object from the connection and the requested account, passes the action on as it came
 * and returns the result, so checking the action is up to the called class. Requests that change
 * something are POST requests with guards for origin, CSRF and body, while reads are GET requests
 * that take their input from the query.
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
const csrfGuard = csrf('Reconnect before organizing mail.')
/**
 * For requests with a single action, for which the default size limit of the body is enough.
 */
const guards = [originCheck, csrfGuard, body()]
/**
 * For requests with a list of actions. The limit leaves about 1048 bytes for each of a thousand
 * messages.
 */
const guardsForMany = [originCheck, csrfGuard, body(MAX_ACTIONS_BYTES)]
/** Enough for the maximum number of tags or trusted senders. */
const MAX_DOCUMENT_BYTES = 524_288

/**
 * Singular mail routes read body.action and plural ones body.actions, so a route must be paired
 * with the matching method and guards. The two routes that save documents list their guards
 * themselves because they need another message and limit.
 */
export const organizingRoutes: Route[] = [
  post('api/mail-flag', guards, ({ connection, body }) =>
    new MailActions(connection, body.accountId).flag(body.action),
  ),
  post('api/mail-tag', guards, ({ connection, body }) => new MailActions(connection, body.accountId).tag(body.action)),
  post('api/mail-membership', guards, ({ connection, body }) =>
    new MailActions(connection, body.accountId).membership(body.action),
  ),
  post('api/mail-flags', guardsForMany, ({ connection, body }) =>
    new MailActions(connection, body.accountId).flags(body.actions),
  ),
  post('api/mail-tags', guardsForMany, ({ connection, body }) =>
    new MailActions(connection, body.accountId).tags(body.actions),
  ),
  post('api/mail-memberships', guardsForMany, ({ connection, body }) =>
    new MailActions(connection, body.accountId).memberships(body.actions),
  ),
  post('api/mailbox-action', guards, ({ connection, body }) =>
    new MailboxActions(connection, body.accountId).manage(body.action),
  ),
  get('api/mailbox-sharing', [], ({ connection, query }) =>
    mailboxSharing(connection, query.get('accountId')).detail(query.get('id')),
  ),
  get('api/mailbox-people', [], ({ connection, query }) =>
    mailboxSharing(connection, query.get('accountId')).search(query.get('id'), query.get('query')),
  ),
  post('api/mailbox-share', guards, ({ connection, body }) =>
    mailboxSharing(connection, body.accountId).save(body.action),
  ),
  get('api/tag-catalog', [], ({ connection, query }) => new TagCatalog(connection, query.get('accountId')).read()),
  post(
    'api/tag-catalog-save',
    [originCheck, csrf('Reconnect before changing tag definitions.'), body(MAX_DOCUMENT_BYTES)],
    ({ connection, body }) => new TagCatalog(connection, body.accountId).save(body.action),
  ),
  get('api/image-trust', [], ({ connection, query }) => new ImageTrust(connection, query.get('accountId')).read()),
  post(
    'api/image-trust-save',
    [originCheck, csrf('Reconnect before changing image permissions.'), body(MAX_DOCUMENT_BYTES)],
    ({ connection, body }) => new ImageTrust(connection, body.accountId).save(body.action),
  ),
]
