/*
 * Puts the sample letters together and turns them into three accounts. Every account goes through
 * the same steps: pick the letters that concern the person, choose a mailbox for each, convert
 * them, then derive the list of extra mailboxes from the result. People are compared by reference,
 * so letters must use the shared objects from people.ts.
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
import { type Letter, seedMessage } from './letter.ts'
import { newsletters } from './newsletters.ts'
import { notices } from './notices.ts'
import { oddities } from './oddities.ts'
import { astrid, jonas, mira, type Person } from './people.ts'
import { pondList } from './pond-list.ts'
import { work } from './work.ts'

const letters: Letter[] = [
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

/** A family with real-looking mail. Mira is the one to sign in as; the others have what they wrote to each other. */
export function sampleAccounts(now: Date): SeedAccount[] {
  return [mira, jonas, astrid].map((person) => {
    // Mira gets every letter, even one that doesn't name her. For the others a letter counts if
    // they wrote it or are among its recipients.
    const messages = letters
      .filter((letter) => person === mira || letter.from === person || letter.to.includes(person))
      .map((letter) => seedMessage(letter, person, folderOf(letter, person), now))
    // The Set leaves one entry per path, however many messages are in it. Built-in folders are
    // dropped, as they need no creation.
    const own = [...new Set(messages.flatMap((message) => message.mailboxes))].filter((path) => !BUILT_IN.has(path))
    return {
      login: person.address,
      password: 'tavro',
      displayName: person.name,
      mailboxes: [...(person === mira ? [] : [ARCHIVE]), ...own.map((path) => ({ path }))],
      ...(person === mira ? {} : { quota: 5_000_000_000 }),
      messages,
      addressBooks: addressBooks(person, now),
      calendars: sampleCalendars(person, now),
      files: sampleFiles(person, now),
    }
  })
}

/** Mira's account is like a new one, which has no such folder and no limit. */
const ARCHIVE = { path: 'Archive', role: 'archive' }
/**
 * Must match the names that folderOf and the letters use, such as 'Junk Mail'.
 */
const BUILT_IN = new Set(['Inbox', 'Deleted Items', 'Junk Mail', 'Drafts', 'Sent Items'])

function folderOf(letter: Letter, owner: Person): string {
  // This has to come before the check of the sender: Mira is also the author of her drafts, which
  // would otherwise end up in Sent Items.
  if (letter.draft) return 'Drafts'
  if (letter.from === owner) return 'Sent Items'
  // Folders in the letters describe Mira's filing, so for Jonas and Astrid the same letter goes to
  // the Inbox. A missing or empty folder does too.
  return (owner === mira && letter.folder) || 'Inbox'
}
