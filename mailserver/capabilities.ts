import type { JsonObject } from '../shared/lib/json.ts'
import type { Switches } from './faults.ts'
import { type DataType, METADATA_EXTENSION, type Method } from './protocol/context.ts'
import { LIMITS } from './protocol/limits.ts'
import { SIEVE_EXTENSIONS } from './sieve/extensions.ts'
import type { Account } from './store/account.ts'
import { addressBook } from './types/address-book.ts'
import { availability } from './types/availability.ts'
import { BLOB_LIMITS, blob, DIGESTS } from './types/blob.ts'
import { calendar } from './types/calendar.ts'
import { calendarEvent } from './types/calendar-event.ts'
import { contactCard } from './types/contact-card.ts'
import { core } from './types/core.ts'
import { email } from './types/email.ts'
import { emailSubmission } from './types/email-submission.ts'
import { eventNotification } from './types/event-notification.ts'
import { fileNode, fileNodeCapability } from './types/file-node.ts'
import { identity } from './types/identity.ts'
import { mailbox } from './types/mailbox.ts'
import { participantIdentity } from './types/participant-identity.ts'
import { principal } from './types/principal.ts'
import { pushSubscription } from './types/push-subscription.ts'
import { quota } from './types/quota.ts'
import { searchSnippet } from './types/search-snippet.ts'
import { shareNotification } from './types/share-notification.ts'
import { SIEVE_LIMITS, sieveScript } from './types/sieve-script.ts'
import { thread } from './types/thread.ts'
import { vacationResponse } from './types/vacation-response.ts'

interface Capability {
  /** The data types that a request may use if it lists this capability. */
  types: DataType[]
  /** Its object in the session's `capabilities`. Undefined for capabilities that only accounts have. */
  session?: JsonObject
  /** Returns its object in an account's `accountCapabilities`, as a user sees it. */
  account?: (account: Account, user: Account, switches: Switches) => JsonObject
}

const urn = (name: string) => `urn:ietf:params:jmap:${name}`

const capabilities: Record<string, Capability> = {
  [urn('core')]: {
    types: [core, pushSubscription],
    session: { ...LIMITS, collationAlgorithms: ['i;ascii-numeric', 'i;ascii-casemap', 'i;unicode-casemap'] },
  },
  [urn('mail')]: {
    types: [mailbox, email, thread, searchSnippet],
    session: {},
    account: () => ({
      maxMailboxesPerEmail: null,
      maxMailboxDepth: 10,
      maxSizeMailboxName: 255,
      maxSizeAttachmentsPerEmail: 50_000_000,
      emailQuerySortOptions: [
        'receivedAt',
        'size',
        'from',
        'to',
        'subject',
        'sentAt',
        'hasKeyword',
        'allInThreadHaveKeyword',
        'someInThreadHaveKeyword',
      ],
      // Stalwart returns true to sharees as well, although it rejects their requests.
      mayCreateTopLevelMailbox: true,
    }),
  },
  [urn('submission')]: {
    types: [identity, emailSubmission],
    session: {},
    account: () => ({
      maxDelayedSend: 2_592_000,
      submissionExtensions: {
        FUTURERELEASE: [],
        SIZE: [],
        DSN: [],
        DELIVERYBY: [],
        'MT-PRIORITY': ['MIXER'],
        REQUIRETLS: [],
      },
    }),
  },
  [urn('contacts')]: {
    types: [addressBook, contactCard],
    session: {},
    account: (account, user) => ({ maxAddressBooksPerCard: null, mayCreateAddressBook: account === user }),
  },
  // Only announced: ContactCard/parse works without it.
  [urn('contacts:parse')]: { types: [], session: {}, account: () => ({}) },
  [urn('calendars')]: {
    types: [calendar, calendarEvent, eventNotification, participantIdentity],
    session: {},
    account: (account, user) => ({
      maxCalendarsPerEvent: null,
      minDateTime: '0001-01-01T00:00:00Z',
      maxDateTime: '9999-12-31T23:59:59Z',
      maxExpandedQueryDuration: 'P52W1D',
      maxParticipantsPerEvent: 20,
      mayCreateCalendar: account === user,
    }),
  },
  // Only announced: CalendarEvent/parse works without it.
  [urn('calendars:parse')]: { types: [], session: {}, account: () => ({}) },
  [urn('quota')]: { types: [quota], session: {}, account: () => ({}) },
  [urn('vacationresponse')]: { types: [vacationResponse], session: {}, account: () => ({}) },
  [urn('sieve')]: {
    types: [sieveScript],
    session: { implementation: 'Stalwart v1.0.0' },
    account: () => ({
      ...SIEVE_LIMITS,
      maxNumberRedirects: 1,
      sieveExtensions: SIEVE_EXTENSIONS,
      notificationMethods: ['mailto'],
      externalLists: null,
    }),
  },
  [urn('principals')]: {
    types: [principal, shareNotification],
    session: {},
    account: (_, user) => ({ currentUserPrincipalId: user.id }),
  },
  [urn('principals:availability')]: {
    types: [availability],
    session: {},
    account: () => ({ maxAvailabilityDuration: 'P52W1D' }),
  },
  [urn('filenode')]: {
    types: [fileNode],
    session: {},
    account: (account, user, { newerFiles }) => fileNodeCapability(account === user, newerFiles),
  },
  [urn('mail:share')]: { types: [], account: () => ({}) },
  [urn('blob')]: {
    types: [blob],
    session: {},
    account: () => ({
      ...BLOB_LIMITS,
      supportedTypeNames: ['Email', 'Thread', 'SieveScript'],
      supportedDigestAlgorithms: Object.keys(DIGESTS),
    }),
  },
  [METADATA_EXTENSION]: {
    types: [],
    session: {},
    account: () => ({ dataTypes: { Mailbox: { supportsPrivate: true, supportsVendorNamespaces: true } } }),
  },
}

/** The capabilities of a running server: all of them, or all except the metadata extension. */
export class CapabilitySet {
  readonly #capabilities: [string, Capability][]

  readonly #switches: Switches

  constructor(withMetadata: boolean, switches: Switches) {
    this.#switches = switches
    this.#capabilities = Object.entries(capabilities).filter(([name]) => withMetadata || name !== METADATA_EXTENSION)
  }

  names(): Set<string> {
    return new Set(this.#capabilities.map(([name]) => name))
  }

  session(): JsonObject {
    return Object.fromEntries(this.#capabilities.flatMap(([name, { session }]) => (session ? [[name, session]] : [])))
  }

  account(account: Account, user: Account): JsonObject {
    return Object.fromEntries(
      this.#capabilities.flatMap(([name, capability]) =>
        capability.account ? [[name, capability.account(account, user, this.#switches)]] : [],
      ),
    )
  }

  /** Returns the methods that a request may call, depending on the capabilities in its `using`. */
  methods(using: readonly string[]): Map<string, Method> {
    const types = this.#capabilities.flatMap(([name, { types }]) => (using.includes(name) ? types : []))
    return new Map(
      types.flatMap(({ name, methods }) =>
        Object.entries(methods).map(([method, run]) => [`${name}/${method}`, run] as const),
      ),
    )
  }
}
