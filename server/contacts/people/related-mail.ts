import type { ContactSummary, RelatedMailPage } from '../../../shared/contacts/contacts.ts'
import { type JsonObject, isObject, isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
import { usableAddress } from '../../../shared/mail/mail-address.ts'
import { objectsIn, orderByIds, invalidResponse, isIdList } from '../../jmap/responses.ts'
import { MAIL } from '../../jmap/capabilities.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { type ReadRules, readCall } from '../../jmap/read-call.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { contact } from './one-contact.ts'

const LONGEST_LIST = 10_000_000
const HEADERS = ['from', 'to', 'cc', 'bcc'] as const
const PROPERTIES = ['id', 'subject', 'receivedAt', 'hasAttachment', ...HEADERS]
const UNREADABLE = 'Related mail could not load.'

const PERMISSION = [403, 'PERMISSION_DENIED', 'This account does not permit that read operation.'] as const
const MAIL_READ_RULES: ReadRules = {
  methods: { 'Email/query': [MAIL], 'Email/get': [MAIL] },
  readOnly: [405, 'READ_ONLY', 'This operation only reads mail.'],
  errors: { forbidden: PERMISSION, accountReadOnly: PERMISSION },
  failed: [502, 'METHOD_FAILED', 'The mail server could not complete this read operation.'],
}

interface Place {
  position: number
  queryState: string | undefined
  contactState: string | undefined
}

/** The mail of one account that a contact wrote or got, the newest first. */
export async function relatedMail(
  contacts: ContactsJmap,
  id: string,
  mailAccountId: string,
  { position, queryState, contactState }: Place,
): Promise<RelatedMailPage> {
  const { accounts, batchSize } = contacts.connection.session
  if (!accounts.some((account) => account.id === mailAccountId))
    throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
  if (!isWholeNumber(position, 0, LONGEST_LIST) || (position > 0 && !contactState))
    throw new Failure(400, 'INVALID_CONTACT_MAIL', 'Refresh related mail before loading another page.')

  const person = await contact(contacts, id)
  const addresses = contactAddresses(person)
  const now = revisionOf([contacts.accountId, id, person.uid, mailAccountId, addresses])
  if (position > 0 && contactState !== now) throw changed()
  if (addresses.length === 0) return { items: [], nextPosition: null, queryState: null, contactState: now }

  const call = readCall(contacts.connection, mailAccountId, MAIL_READ_RULES)
  const search = call('Email/query', {
    // The mail server finds parts of names and addresses too: what it finds is sifted below.
    filter: {
      operator: 'OR',
      conditions: addresses.flatMap((address) => HEADERS.map((header) => ({ [header]: address }))),
    },
    sort: [{ property: 'receivedAt', isAscending: false }],
    collapseThreads: false,
    position,
    limit: batchSize,
  })
  const reading = call('Email/get', { ids: resultReference(search, '/ids'), properties: PROPERTIES })
  const [found, answer] = await Promise.all([search, reading])
  const { ids } = found
  if (!isIdList(ids) || ids.length > batchSize || typeof found.queryState !== 'string') throw invalidResponse(UNREADABLE)
  // Past the end some servers answer an empty page at the beginning.
  if (found.position !== position && ids.length > 0) throw invalidResponse(UNREADABLE)
  if (position > 0 && queryState !== undefined && found.queryState !== queryState) throw changed()
  const messages = orderByIds(ids, objectsIn(answer, UNREADABLE))
  return {
    items: messages.filter((message) => isWith(message, addresses)).map(relatedMessage),
    nextPosition: ids.length === batchSize ? position + ids.length : null,
    queryState: found.queryState,
    contactState: now,
  }
}

/** The addresses that a contact can be written to, in lower case. */
export function contactAddresses({ emails }: ContactSummary): string[] {
  const usable = emails.map(({ address }) => address.toLowerCase()).filter(usableAddress)
  return [...new Set(usable)].sort()
}

function isWith(message: JsonObject, addresses: string[]): boolean {
  return HEADERS.flatMap((header) => people(message[header])).some(({ email }) =>
    addresses.includes(email.toLowerCase()),
  )
}

function relatedMessage({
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
    from: people(from).filter(({ email }) => usableAddress(email)),
    hasAttachment: hasAttachment === true,
  }
}

function people(list: unknown): { name: string; email: string }[] {
  return (Array.isArray(list) ? list : [])
    .filter(isObject)
    .flatMap(({ name, email }) => (isNonEmptyString(email) ? { name: typeof name === 'string' ? name : '', email } : []))
}

function changed(): Failure {
  return new Failure(409, 'CONTACT_MAIL_CHANGED', 'The contact or related mail changed. Refresh this view.')
}
