/*
 * Turns the collected sample messages into one seed account for each family member. Every account
 * filters the same list, and each message that remains is converted from the owner's point of
 * view, which decides its folder, keywords and delivery headers. People are compared by identity,
 * so messages must use the constants of people.ts and not copies.
 */
import type { SeedAccount } from '../seed.ts'
import { sampleCalendars } from './calendars.ts'
import { club } from './club.ts'
import { addressBooks } from './contacts/address-books.ts'
import { drafts } from './drafts.ts'
import { earlier } from './earlier.ts'
import { family } from './family.ts'
import { sampleFiles } from './files.ts'
import { home } from './home.ts'
import { junk } from './junk.ts'
import { languages } from './languages.ts'
import { newsletters } from './newsletters.ts'
import { notices } from './notices.ts'
import { oddities } from './oddities.ts'
import { astrid, jonas, mira, type Person } from './people.ts'
import { pondList } from './pond-list.ts'
import { type SampleMessage, toSeedMessage } from './sample-message.ts'
import { work } from './work.ts'

const sampleMessages: SampleMessage[] = [
  ...family,
  ...home,
  ...work,
  ...club,
  ...pondList,
  ...newsletters,
  ...notices,
  ...languages,
  ...oddities,
  ...junk,
  ...drafts,
  ...earlier,
]

/**
 * A family with realistic mail. Mira's account is the main one. Those of the others only contain what they wrote to
 * each other.
 */
export function sampleAccounts(now: Date): SeedAccount[] {
  return [mira, jonas, astrid].map((person) => {
    // A message can end up in several accounts: the postcard is in Astrid's Sent Items and in the
    // Inbox of both Mira and Jonas.
    const messages = sampleMessages
      .filter((message) => person === mira || message.from === person || message.to.includes(person))
      .map((message) => toSeedMessage(message, person, folderFor(message, person), now))
    // Folders exist only because a message lies in them. The set removes repetitions, and the
    // default ones are left out of the list.
    const folders = [...new Set(messages.flatMap((message) => message.mailboxes))].filter(
      (path) => !DEFAULT_FOLDERS.has(path),
    )
    return {
      login: person.address,
      password: 'tavro',
      displayName: person.name,
      mailboxes: [...(person === mira ? [] : [ARCHIVE]), ...folders.map((path) => ({ path }))],
      ...(person === mira ? {} : { quota: 5_000_000_000 }),
      messages,
      addressBooks: addressBooks(person, now),
      calendars: sampleCalendars(person, now),
      files: sampleFiles(person, now),
    }
  })
}

/** Mira's account is like a new one, which has neither this folder nor a quota. */
const ARCHIVE = { path: 'Archive', role: 'archive' }
const DEFAULT_FOLDERS = new Set(['Inbox', 'Deleted Items', 'Junk Mail', 'Drafts', 'Sent Items'])

/**
 * The order decides: a draft is also from its owner and would otherwise count as sent. Custom
 * folders apply to Mira alone.
 */
function folderFor(message: SampleMessage, owner: Person): string {
  if (message.draft) return 'Drafts'
  if (message.from === owner) return 'Sent Items'
  return (owner === mira && message.folder) || 'Inbox'
}
