/** Members that correspond to a single iCalendar property, for both directions of the conversion. */
export const TEXTS: Record<string, string> = {
  uid: 'UID',
  title: 'SUMMARY',
  description: 'DESCRIPTION',
  color: 'COLOR',
}
export const NUMBERS: Record<string, string> = {
  sequence: 'SEQUENCE',
  priority: 'PRIORITY',
  percentComplete: 'PERCENT-COMPLETE',
}
export const INSTANTS: Record<string, string> = { created: 'CREATED', updated: 'DTSTAMP' }
export const SETS: Record<string, string> = { keywords: 'CATEGORIES', categories: 'CONCEPT' }

export const PRIVACIES: Record<string, string> = { public: 'PUBLIC', private: 'PRIVATE', secret: 'CONFIDENTIAL' }
export const TRANSPARENCIES: Record<string, string> = { free: 'TRANSPARENT', busy: 'OPAQUE' }
/** The first one counts, because a guest can only have one ROLE. */
export const ROLES: Record<string, string> = {
  chair: 'CHAIR',
  informational: 'NON-PARTICIPANT',
  optional: 'OPT-PARTICIPANT',
  required: 'REQ-PARTICIPANT',
}

export function keyOf(names: Record<string, string>, name: string): string | undefined {
  return Object.keys(names).find((key) => names[key] === name)
}
