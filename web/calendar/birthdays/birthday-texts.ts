import type { BirthdayOccurrence } from '../../../shared/contacts/birthdays.ts'

/** Returns an empty text if the year of birth is unknown. */
export function ageText({ age }: BirthdayOccurrence): string {
  if (age === null) return ''
  return age === 0 ? 'Born this year' : `Turns ${age}`
}

export function incompleteText(count: number): string {
  return count === 1 ? '1 birthday needs a complete month and day' : `${count} birthdays need a complete month and day`
}
