import type { AccountAnswers, AccountRequests } from './accounts/account-answers.ts'
import type { PushAnswers, PushRequests } from './accounts/push.ts'
import type { CalendarAnswers, CalendarRequests } from './calendar/calendar-answers.ts'
import type { CalendarFeedAnswers, CalendarFeedRequests } from './calendar/calendar-feeds.ts'
import type { CalendarFileAnswers, CalendarFileRequests } from './calendar/calendar-files.ts'
import type { CalendarMailAnswers, CalendarMailRequests } from './calendar/calendar-mail-answers.ts'
import type { ContactAnswers, ContactRequests } from './contacts/contact-answers.ts'
import type { FileAnswers, FileRequests } from './files/file-answers.ts'
import type { OfficeAnswers, OfficeRequests } from './files/office.ts'
import type { MailAnswers, MailRequests } from './mail/mail-answers.ts'

/**
 * What each route of the local API answers, by its path below "api/". Its row on the server and the page's call of it
 * both take their types from here. Each feature declares its own; a route that sends a file answers `undefined`.
 */
export interface Answers
  extends AccountAnswers,
    CalendarAnswers,
    CalendarFeedAnswers,
    CalendarFileAnswers,
    CalendarMailAnswers,
    ContactAnswers,
    FileAnswers,
    MailAnswers,
    OfficeAnswers,
    PushAnswers {}

/** What the page posts to a route. On the server these fields are there, but unchecked. */
export interface Requests
  extends AccountRequests,
    CalendarRequests,
    CalendarFeedRequests,
    CalendarFileRequests,
    CalendarMailRequests,
    ContactRequests,
    FileRequests,
    MailRequests,
    OfficeRequests,
    PushRequests {}
