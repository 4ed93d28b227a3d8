import { actionFeedback } from './action-feedback.ts'
import { afterActions } from './after-actions.ts'
import { busyGrid } from './busy-grid.ts'
import { calendarWeek } from './calendar-week.ts'
import { contacts } from './contacts.ts'
import { drawing } from './drawing.ts'
import { everydaySteps } from './everyday-steps.ts'
import { farMailbox } from './far-mailbox.ts'
import { files } from './files.ts'
import { findingContacts } from './finding-contacts.ts'
import { folderPage } from './folder-page.ts'
import { imapPage } from './imap-page.ts'
import { inbox } from './inbox.ts'
import { mailRequests } from './mail-requests.ts'
import { newsletter } from './newsletter.ts'

export interface Measurement {
  name: string
  ratio: number
  limit: number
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
  actionFeedback,
  everydaySteps,
  drawing,
]

/** The names on the command line: `npm run bench -- inbox contacts` runs only these two. */
const selected = process.argv.slice(2)
let slowCount = 0
for (const measure of measurements.filter(({ name }) => selected.length === 0 || selected.includes(name)))
  for (const { name, ratio, limit } of await measure()) {
    const isFastEnough = ratio <= limit
    if (!isFastEnough) slowCount++
    console.log(`${isFastEnough ? 'ok  ' : 'SLOW'} ${ratio.toFixed(2)} (at most ${limit.toFixed(2)})  ${name}`)
  }
process.exit(slowCount ? 1 : 0)
