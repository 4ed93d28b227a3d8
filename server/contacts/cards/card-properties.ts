/**
 * The members of a card that are maps of entries (RFC 9553). Organizations come first: titles point at them.
 * Stored merge histories are planned anew whenever they are read: this list and its order must stay.
 */
export const COLLECTIONS = [
  'organizations',
  'nicknames',
  'emails',
  'phones',
  'addresses',
  'anniversaries',
  'personalInfo',
  'onlineServices',
  'calendars',
  'schedulingAddresses',
  'media',
  'titles',
  'notes',
  'links',
]

/** Further ones, which merges know since their second rules. */
export const LATER_COLLECTIONS = ['cryptoKeys', 'directories', 'preferredLanguages']

export const ALL_COLLECTIONS = [...COLLECTIONS, ...LATER_COLLECTIONS]

/** Maps that name other cards by their uids. */
export const UID_MAPS = ['members', 'relatedTo']

/** Maps whose keys are all that they say. */
export const SETS = ['addressBookIds', 'keywords']
