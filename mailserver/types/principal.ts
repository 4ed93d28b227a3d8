/*
 * Presents the accounts in the store as read-only principals. `get` looks up or lists accounts and
 * derives the properties from them on demand; `query` compiles the filter into a test, runs it
 * over the accounts and returns a page of their ids. The account in the arguments is checked and
 * named in the response, but doesn't narrow what is found. States are a constant, and requests for
 * changes are refused.
 */
import { MethodError, requestError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type DataType, requireAccount } from '../protocol/context.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { getPage } from '../protocol/query.ts'
import type { Account } from '../store/account.ts'
import { wordsOf } from '../store/search-words.ts'

const DEFAULT_PROPERTIES = ['type', 'name', 'description', 'email']

/** All users of the server are principals, and visible to each other. */
function propertyOf(account: Account, property: string): unknown {
  switch (property) {
    case 'id':
      return account.id
    case 'type':
      return 'individual'
    case 'name':
    // The login serves as both name and address, whereas the display name appears as the
    // description.
    case 'email':
      return account.login
    case 'description':
      return account.displayName
    case 'timezone':
    case 'timeZone':
      return null
    case 'capabilities':
      return { 'urn:ietf:params:jmap:calendars': {} }
    case 'accounts':
      // Stalwart claims that everybody's availability can be read. Those who don't share it appear to be free.
      return {
        [account.id]: {
          'urn:ietf:params:jmap:calendars': {
            accountId: account.id,
            mayGetAvailability: true,
            mayShareWith: true,
            calendarAddress: `mailto:${account.login}`,
          },
          'urn:ietf:params:jmap:principals:owner': { accountIdForPrincipal: account.id, principalId: account.id },
        },
      }
    default:
      return undefined
  }
}

/**
 * Each entry takes the filter's value and returns a test for one account. The `text` test needs
 * all of its words to occur in the local part of the login or in the display name, in whatever
 * order, so a login's domain alone finds nobody by it.
 */
const conditions: Conditions<Account> = {
  // The whole login has to match. Only the filter's value is lower-cased, so this relies on logins
  // being stored in lower case.
  name: (value: string) => (account) => account.login === value.toLowerCase(),
  // Compares with the addresses of the account's identities, not with the login that the `email`
  // property shows.
  email: (value: string) => (account) => account.identities.all().some(({ email }) => email === value.toLowerCase()),
  // Doesn't look at the account: `individual` matches everybody and another type nobody.
  type: (value: string) => () => value === 'individual',
  accountIds: (value: string[]) => (account) => value.includes(account.id),
  // Stalwart's index doesn't contain the domain.
  text: (value: string) => (account) =>
    wordsOf(value).isSubsetOf(wordsOf(`${account.login.split('@')[0]} ${account.displayName}`)),
}

const refuseChanges = () => {
  throw new MethodError('cannotCalculateChanges', 'Principals keep no history.')
}

export const principal: DataType = {
  name: 'Principal',
  methods: {
    get(args, context) {
      const { id } = requireAccount(args, context)
      const { store } = context
      const result = getObjects(args, context, {
        find: (requestedId) => store.account(requestedId),
        all: () => store.accounts(),
        defaults: DEFAULT_PROPERTIES,
        value: propertyOf,
      })
      return { accountId: id, state: 'n', ...result }
    },
    query(args, context) {
      const { id } = requireAccount(args, context)
      const isMatch = compileFilter(args.filter as JsonObject | null, conditions)
      const ids = context.store
        .accounts()
        .filter(isMatch)
        .map((account) => account.id)
      return { accountId: id, queryState: 'n', canCalculateChanges: true, ...getPage(args, ids) }
    },
    set: () => {
      throw requestError('notRequest', 'Principals cannot be changed.')
    },
    changes: refuseChanges,
    queryChanges: refuseChanges,
  },
}
