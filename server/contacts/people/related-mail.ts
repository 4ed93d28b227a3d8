/*
 * Searches a mail account for the addresses of a contact in the from, to, cc and bcc headers and
 * returns one page of short message entries. The server's search is broader than needed, so the
 * messages it finds are checked again for an exact address. Two values protect the paging:
 * contactState covers the contact and the mail account, queryState the server's result list. If
 * either differs on a later page, the caller has to start again.
 */
import type { ContactSummary, RelatedMailPage } from '../../../shared/contacts/contacts.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { isUsableAddress } from '../../../shared/mail/mail-address.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import { type ReadRules, readCall } from '../../jmap/read-call.ts'
import { invalidResponse, isIdList, objectsIn, orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { readContact } from './read-contact.ts'

const MAX_POSITION = 10_000_000
const HEADERS = ['from', 'to', 'cc', 'bcc'] as const
const PROPERTIES = ['id', 'subject', 'receivedAt', 'hasAttachment', ...HEADERS]
const INVALID_RESPONSE = 'Related mail could not load.'

const PERMISSION_DENIED = [403, 'PERMISSION_DENIED', 'This account does not permit that read operation.'] as const
const MAIL_READ_RULES: ReadRules = {
  methods: { 'Email/query': [MAIL], 'Email/get': [MAIL] },
  readOnly: [405, 'READ_ONLY', 'This operation only reads mail.'],
  errors: { forbidden: PERMISSION_DENIED, accountReadOnly: PERMISSION_DENIED },
  failed: [502, 'METHOD_FAILED', 'The mail server could not complete this read operation.'],
}

interface Continuation {
  position: number
  queryState: string | undefined
  contactState: string | undefined
}

/** Lists the messages from or to a contact, the newest first. */
export async function findRelatedMail(
  contacts: ContactsJmap,
  id: string,
  mailAccountId: string,
  { position, queryState, contactState }: Continuation,
): Promise<RelatedMailPage> {
  const { accounts, batchSize } = contacts.connection.session
  if (!accounts.some((account) => account.id === mailAccountId))
    throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
  // A later page needs contactState, whereas queryState may be missing and is then not compared.
  if (!isWholeNumber(position, 0, MAX_POSITION) || (position > 0 && !contactState))
    throw new Failure(400, 'INVALID_CONTACT_MAIL', 'Refresh related mail before loading another page.')

  const person = await readContact(contacts, id)
  const addresses = contactAddresses(person)
  const currentState = revisionOf([contacts.accountId, id, person.uid, mailAccountId, addresses])
  // This comes before the return for contacts without addresses, so a contact that has lost its
  // last address since the first page leads to a 409 and not to an apparently normal end of the
  // list.
  if (position > 0 && contactState !== currentState) throw changed()
  // No addresses would mean an OR filter without conditions, so the server isn't asked at all.
  if (addresses.length === 0) return { items: [], nextPosition: null, queryState: null, contactState: currentState }

  const call = readCall(contacts.connection, mailAccountId, MAIL_READ_RULES)
  // Two addresses in four headers give eight conditions, one of which is enough for a match.
  const search = call('Email/query', {
    // Mail servers also find parts of names and addresses. Such messages are removed below.
    filter: {
      operator: 'OR',
      conditions: addresses.flatMap((address) => HEADERS.map((header) => ({ [header]: address }))),
    },
    sort: [{ property: 'receivedAt', isAscending: false }],
    collapseThreads: false,
    position,
    limit: batchSize,
  })
  // A result reference can only be resolved within one JMAP request, so both calls are made before
  // either is awaited.
  const messagesRead = call('Email/get', { ids: resultReference(search, '/ids'), properties: PROPERTIES })
  const [queryResponse, messagesResponse] = await Promise.all([search, messagesRead])
  const { ids } = queryResponse
  if (!isIdList(ids) || ids.length > batchSize || typeof queryResponse.queryState !== 'string')
    throw invalidResponse(INVALID_RESPONSE)
  // Some servers return an empty page at position 0 if the requested position is after the end.
  if (queryResponse.position !== position && ids.length > 0) throw invalidResponse(INVALID_RESPONSE)
  if (position > 0 && queryState !== undefined && queryResponse.queryState !== queryState) throw changed()
  const messages = orderByIds(ids, objectsIn(messagesResponse, INVALID_RESPONSE))
  // The next position counts the ids before the filter. With a batch size of 50, position 100
  // leads to 150 even if only 47 messages remain. A short batch ends the list, and a full last
  // batch leads to one more, empty page.
  return {
    items: messages.filter((message) => involvesContact(message, addresses)).map(toRelatedMessage),
    nextPosition: ids.length === batchSize ? position + ids.length : null,
    queryState: queryResponse.queryState,
    contactState: currentState,
  }
}

/** The valid email addresses of a contact, in lower case. */
export function contactAddresses({ emails }: ContactSummary): string[] {
  const usable = emails.map(({ address }) => address.toLowerCase()).filter(isUsableAddress)
  return [...new Set(usable)].sort()
}

function involvesContact(message: JsonObject, addresses: string[]): boolean {
  return HEADERS.flatMap((header) => toAddressList(message[header])).some(({ email }) =>
    addresses.includes(email.toLowerCase()),
  )
}

function toRelatedMessage({
  id,
  subject,
  receivedAt,
  from,
  hasAttachment,
}: JsonObject): RelatedMailPage['items'][number] {
  return {
    id: String(id),
    subject: typeof subject === 'string' ? subject : '',
    receivedAt: typeof receivedAt === 'string' ? receivedAt : null,
    from: toAddressList(from).filter(({ email }) => isUsableAddress(email)),
    hasAttachment: hasAttachment === true,
  }
}

/**
 * A missing header gives an empty list, and entries without an email are dropped, so callers can
 * use email without a check.
 */
function toAddressList(list: unknown): { name: string; email: string }[] {
  return (Array.isArray(list) ? list : [])
    .filter(isObject)
    .flatMap(({ name, email }) =>
      isNonEmptyString(email) ? { name: typeof name === 'string' ? name : '', email } : [],
    )
}

function changed(): Failure {
  return new Failure(409, 'CONTACT_MAIL_CHANGED', 'The contact or related mail changed. Refresh this view.')
}
