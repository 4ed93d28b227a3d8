/**
 * The properties of a card that are maps of entries (RFC 9553). Organizations come first, because titles refer to them.
 *
 * Don't change this list or its order: stored merges are planned again when they are read, and the plan has to be the
 * same.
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

/** Collections that merges support since version 2 of their rules. */
export const LATER_COLLECTIONS = ['cryptoKeys', 'directories', 'preferredLanguages']

export const ALL_COLLECTIONS = [...COLLECTIONS, ...LATER_COLLECTIONS]

/** Maps whose keys are the uids of other cards. */
export const UID_MAPS = ['members', 'relatedTo']

/** Maps whose values are all true. */
export const SETS = ['addressBookIds', 'keywords']
