import { afterActions } from './after-actions.ts'
import { busyGrid } from './busy-grid.ts'
import { calendarWeek } from './calendar-week.ts'
import { contacts } from './contacts.ts'
import { farMailbox } from './far-mailbox.ts'
import { files } from './files.ts'
import { findingContacts } from './finding-contacts.ts'
import { folderPage } from './folder-page.ts'
import { imapPage } from './imap-page.ts'
import { inbox } from './inbox.ts'
import { mailRequests } from './mail-requests.ts'
import { newsletter } from './newsletter.ts'
import { shownAtOnce } from './shown-at-once.ts'

export interface Measurement {
  name: string
  ratio: number
  most: number
}

const measurements: (() => Promise<Measurement[]>)[] = [
  folderPage,
  imapPage,
  farMailbox,
  mailRequests,
  afterActions,
  contacts,
  findingContacts,
  files,
  calendarWeek,
  busyGrid,
  inbox,
  newsletter,
  shownAtOnce,
]

/** `npm run bench -- inbox contacts` runs these two alone. */
const wanted = process.argv.slice(2)
let slow = 0
for (const measure of measurements.filter(({ name }) => wanted.length === 0 || wanted.includes(name)))
  for (const { name, ratio, most } of await measure()) {
    const good = ratio <= most
    if (!good) slow++
    console.log(`${good ? 'ok  ' : 'SLOW'} ${ratio.toFixed(2)} (at most ${most.toFixed(2)})  ${name}`)
  }
process.exit(slow ? 1 : 0)
