/*
 * Builds the JMAP session object that tells a client which features, limits and URLs an account
 * has. accountCapabilities chooses the features, and sessionResource takes their names for the
 * top-level capabilities and the primary accounts, so the lists agree. Only the core capability is
 * added at the top level alone.
 */
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { CORE, MAIL, QUOTA, SUBMISSION } from '../jmap/capabilities.ts'
import type { Account } from './account.ts'

/** A constant, since the session resource never changes while a user is signed in. */
export const SESSION_STATE = 'bridge-1'
export const MAX_CALLS = 16
export const MAX_REQUEST_SIZE = 10_485_760

const CORE_LIMITS = {
  maxSizeUpload: ATTACHMENT_LIMIT,
  maxConcurrentUpload: 2,
  maxSizeRequest: MAX_REQUEST_SIZE,
  maxConcurrentRequests: 4,
  maxCallsInRequest: MAX_CALLS,
  maxObjectsInGet: 50,
  maxObjectsInSet: 50,
  collationAlgorithms: [],
}

const MAIL_LIMITS = {
  maxMailboxesPerEmail: 1,
  maxMailboxDepth: null,
  maxSizeMailboxName: 200,
  maxSizeAttachmentsPerEmail: ATTACHMENT_LIMIT,
  emailQuerySortOptions: ['receivedAt'],
  mayCreateTopLevelMailbox: true,
}

/** The capabilities of an account. The page offers only these features. */
export function accountCapabilities({ mailbox, canSend }: Account): Record<string, JsonObject> {
  // Spreading false adds nothing, so an account that can't send lacks the submission key
  // altogether instead of holding a falsy value under it.
  return {
    [MAIL]: MAIL_LIMITS,
    ...(canSend && { [SUBMISSION]: { maxDelayedSend: 0, submissionExtensions: {} } }),
    ...(mailbox.capabilities.has('QUOTA') && { [QUOTA]: {} }),
  }
}

export function sessionResource(account: Account): JsonObject {
  const { id, address, username, server } = account
  // The first allowed origin becomes the base of the three URLs below, so the order of that list
  // matters.
  const [origin] = server.allowedOrigins
  const capabilities = accountCapabilities(account)
  const names = Object.keys(capabilities)
  // Placeholders such as {blobId} stay in the URLs literally; the client fills them in.
  return {
    capabilities: { [CORE]: CORE_LIMITS, ...Object.fromEntries(names.map((name) => [name, {}])) },
    accounts: {
      [id]: { name: address ?? username, isPersonal: true, isReadOnly: false, accountCapabilities: capabilities },
    },
    primaryAccounts: Object.fromEntries(names.map((name) => [name, id])),
    username: address ?? username,
    apiUrl: `${origin}/api`,
    downloadUrl: `${origin}/download/{accountId}/{blobId}/{name}?accept={type}`,
    uploadUrl: `${origin}/upload/{accountId}/`,
    state: SESSION_STATE,
  }
}
